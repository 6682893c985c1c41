#include "formats/tar/tar_fixture.h"

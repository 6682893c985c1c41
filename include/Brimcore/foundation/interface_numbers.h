// The numbers by which an object is asked for its interfaces, and toolkit code recognises its own classes.

#pragma once

// Ties class names to fixed numbers at compile time, so that one virtual call with a plain
// unsigned int can ask an object for a type of the caller's choice. interfaceOf looks up the
// number of the type it wants and passes it to getInterface; partOf compares it with the numbers
// of the types that the object lists and converts the object to the first match. The result
// travels back as an untyped pointer, so both sides must see the same number for the same type.
// The numbered classes are only declared here, which lets this header come before their
// definitions.
template <class T>
class ZuPtr;

// A type without a number can't be asked for.
template <class T>
extern unsigned int const zuInterfaceNumber;

// Declares the class in the global namespace, then specialises the variable for it; a class of the
// same name inside a namespace would be another type, without a number. Naming a type twice fails
// to compile, but giving two types one number does not: partOf would return whichever it lists
// first, and interfaceOf would cast that to the wrong type. The closing semicolon comes from the
// place of use.
#define ZU_INTERFACE_NUMBER(type, number)                                                                              \
    class type;                                                                                                        \
    template <>                                                                                                        \
    inline constexpr unsigned int zuInterfaceNumber<type> = number

// 0 is a number like the others, so it can't stand for "no interface"; a refusal shows only in the
// null pointer that comes back.
ZU_INTERFACE_NUMBER(ZuArchiveContext, 0);
ZU_INTERFACE_NUMBER(ZuArchiveFolder, 1);
ZU_INTERFACE_NUMBER(ZuArchiveFolderItem, 2);
ZU_INTERFACE_NUMBER(ZuArchiveItem, 3);
ZU_INTERFACE_NUMBER(ZuArchiveItemUpdate, 4);
ZU_INTERFACE_NUMBER(ZuArchiveOptions, 5);
ZU_INTERFACE_NUMBER(ZuArchiveRootFolder, 6);
ZU_INTERFACE_NUMBER(ZuCertificate, 7);
ZU_INTERFACE_NUMBER(ZuCertificateStore, 8);
ZU_INTERFACE_NUMBER(ZuCompressStream, 9);
ZU_INTERFACE_NUMBER(ZuCreateArchive, 10);
ZU_INTERFACE_NUMBER(ZuCreateArchiveFile, 11);
ZU_INTERFACE_NUMBER(ZuCryptoAlg, 12);
// The numbers have gaps, here from 12 to 14, so they are neither a count nor an index. Written out
// one by one, they stay the same when an entry is added between others.
ZU_INTERFACE_NUMBER(ZuCryptoMethod, 14);
ZU_INTERFACE_NUMBER(ZuCryptoProvider, 15);
ZU_INTERFACE_NUMBER(ZuDataTransform, 17);
ZU_INTERFACE_NUMBER(ZuDelayArchive, 18);
ZU_INTERFACE_NUMBER(ZuDataLink, 19);
ZU_INTERFACE_NUMBER(ZuExtractArchive, 20);
ZU_INTERFACE_NUMBER(ZuExtractArchiveFile, 21);
ZU_INTERFACE_NUMBER(ZuHash, 22);
// partOf compares numbers and does not follow inheritance. ZuHashStream derives from ZuStream, yet
// an object that lists only ZuHashStream answers 23 and gives null for 32.
ZU_INTERFACE_NUMBER(ZuHashStream, 23);
ZU_INTERFACE_NUMBER(ZuItemFilterListener, 24);
ZU_INTERFACE_NUMBER(ZuItemOptions, 25);
ZU_INTERFACE_NUMBER(ZuIterator, 26);
ZU_INTERFACE_NUMBER(ZuPasswordListener, 27);
ZU_INTERFACE_NUMBER(ZuSplitArchiveListener, 29);
ZU_INTERFACE_NUMBER(ZuSession, 30);
ZU_INTERFACE_NUMBER(ZuSfxEngine, 31);
ZU_INTERFACE_NUMBER(ZuStream, 32);
ZU_INTERFACE_NUMBER(ZuZipArchiveItem, 33);
ZU_INTERFACE_NUMBER(ZuZipExtractArchive, 34);
// This interface has no addRef or release, so a ZuPtr can't hold it. Whoever asks for 35 must keep
// a reference to the object through another interface for as long as the pointer is used.
ZU_INTERFACE_NUMBER(ZuPersistMemory, 35);
ZU_INTERFACE_NUMBER(ZuArchiveItemSet, 37);
ZU_INTERFACE_NUMBER(ZuCompressFilter, 38);
ZU_INTERFACE_NUMBER(ZuItemFilter, 39);
ZU_INTERFACE_NUMBER(ZuCompressProfile, 40);
ZU_INTERFACE_NUMBER(ZuFileSearch, 42);
ZU_INTERFACE_NUMBER(ZuSignatureList, 44);
ZU_INTERFACE_NUMBER(ZuArchiveLocator, 45);
ZU_INTERFACE_NUMBER(ZuSfxOptions, 47);
ZU_INTERFACE_NUMBER(ZuZipSfxOptions, 48);
ZU_INTERFACE_NUMBER(ZuCertificateLdap, 50);
ZU_INTERFACE_NUMBER(ZuSHLink, 51);
ZU_INTERFACE_NUMBER(ZuStringObject, 52);
ZU_INTERFACE_NUMBER(ZuArchiveOptionsCD, 53);
ZU_INTERFACE_NUMBER(ZuZipCentralEnd, 54);
ZU_INTERFACE_NUMBER(ZuZipCentralEndCompress, 55);
ZU_INTERFACE_NUMBER(ZuZipCentralExtraData, 56);
ZU_INTERFACE_NUMBER(ZuMultiStream, 58);
ZU_INTERFACE_NUMBER(ZuFileSystem, 59);
ZU_INTERFACE_NUMBER(ZuArchiveContext2, 61);
ZU_INTERFACE_NUMBER(ZuCompressStreamCopyFrom, 62);
ZU_INTERFACE_NUMBER(ZuCreateArchiveAltStream, 63);
// Only a ZIP item answers it, with its alternate streams.
ZU_INTERFACE_NUMBER(ZuItemCollection, 64);
ZU_INTERFACE_NUMBER(ZuFileSystem2, 65);
// Derives from ZuObject and not from ZuStream, so a caller that holds a stream gets here by asking
// for 66, not by a static_cast.
ZU_INTERFACE_NUMBER(ZuSpecifyContext, 66);
ZU_INTERFACE_NUMBER(ZuZipTimestamp, 67);
ZU_INTERFACE_NUMBER(ZuZipEvidenceRecord, 68);
ZU_INTERFACE_NUMBER(ZuZipEvidenceRecordList, 69);
ZU_INTERFACE_NUMBER(ZuArchiveOptions2, 70);
ZU_INTERFACE_NUMBER(ZuDataLink2, 71);
ZU_INTERFACE_NUMBER(ZuArchiveOptions3, 72);

// From here on classes and interfaces that only toolkit code knows.
ZU_INTERFACE_NUMBER(ArchiveContext, 101);
ZU_INTERFACE_NUMBER(ArchiveFolder, 102);
ZU_INTERFACE_NUMBER(ArchiveFolderItem, 103);
ZU_INTERFACE_NUMBER(ArchiveIterator, 104);
// An interface's number can't be computed from that of the like-named class: 1 and 102 for the
// folders lie 101 apart, 5 and 105 for the options only 100.
ZU_INTERFACE_NUMBER(ArchiveOptions, 105);
ZU_INTERFACE_NUMBER(ArchiveRootFolder, 106);
ZU_INTERFACE_NUMBER(ArchiveSortIterator, 107);
ZU_INTERFACE_NUMBER(BaseArchiveItem, 108);
ZU_INTERFACE_NUMBER(BufferedStream, 109);
ZU_INTERFACE_NUMBER(BZip2CreateArchive, 111);
ZU_INTERFACE_NUMBER(BZip2ExtractArchive, 112);
ZU_INTERFACE_NUMBER(CompressStream, 117);
ZU_INTERFACE_NUMBER(CreateArchive, 118);
ZU_INTERFACE_NUMBER(CreateArchiveFile, 119);
ZU_INTERFACE_NUMBER(CryptoHash, 121);
ZU_INTERFACE_NUMBER(CryptoKey, 122);
ZU_INTERFACE_NUMBER(CryptoProvider, 123);
ZU_INTERFACE_NUMBER(DataLinkArchive, 124);
ZU_INTERFACE_NUMBER(DataLinkFile, 125);
ZU_INTERFACE_NUMBER(DataLinkMoniker, 126);
ZU_INTERFACE_NUMBER(DelayArchive, 132);
ZU_INTERFACE_NUMBER(DelayArchiveItem, 133);
ZU_INTERFACE_NUMBER(EOLTranslationStream, 134);
ZU_INTERFACE_NUMBER(ExtractArchive, 137);
ZU_INTERFACE_NUMBER(ExtractArchiveFile, 138);
ZU_INTERFACE_NUMBER(FileStream, 139);
ZU_INTERFACE_NUMBER(FilteredStream, 140);
ZU_INTERFACE_NUMBER(GZipArchiveItem, 141);
ZU_INTERFACE_NUMBER(GZipCreateArchive, 142);
ZU_INTERFACE_NUMBER(GZipExtractArchive, 143);
ZU_INTERFACE_NUMBER(HashStream, 144);
ZU_INTERFACE_NUMBER(ItemOptions, 145);
ZU_INTERFACE_NUMBER(LineStream, 146);
ZU_INTERFACE_NUMBER(MemoryStream, 147);
ZU_INTERFACE_NUMBER(MultiStream, 149);
ZU_INTERFACE_NUMBER(ObjectVector, 150);
ZU_INTERFACE_NUMBER(PasswordCache, 151);
ZU_INTERFACE_NUMBER(ProgressStream, 152);
ZU_INTERFACE_NUMBER(RarExtractArchive, 155);
ZU_INTERFACE_NUMBER(Session, 156);
ZU_INTERFACE_NUMBER(TarArchiveItem, 159);
ZU_INTERFACE_NUMBER(TarCreateArchive, 160);
ZU_INTERFACE_NUMBER(TarExtractArchive, 161);
ZU_INTERFACE_NUMBER(UUDecodeArchive, 163);
ZU_INTERFACE_NUMBER(UUEncodeArchive, 164);
ZU_INTERFACE_NUMBER(ZipAVHash, 165);
ZU_INTERFACE_NUMBER(ZipCreateArchive, 166);
ZU_INTERFACE_NUMBER(ZipExtractArchive, 167);
ZU_INTERFACE_NUMBER(ZipArchiveItem, 168);
ZU_INTERFACE_NUMBER(ZipMultiStream, 169);
ZU_INTERFACE_NUMBER(ArjExtractArchive, 172);
ZU_INTERFACE_NUMBER(BinHexDecodeStream, 178);
ZU_INTERFACE_NUMBER(ZipLocalExtractArchive, 179);
ZU_INTERFACE_NUMBER(ArjArchiveItem, 180);
ZU_INTERFACE_NUMBER(BZip2ArchiveItem, 181);
ZU_INTERFACE_NUMBER(LhaArchiveItem, 182);
ZU_INTERFACE_NUMBER(RarArchiveItem, 183);
ZU_INTERFACE_NUMBER(ZipSfxOptions, 186);
ZU_INTERFACE_NUMBER(CertificateLdap, 187);
ZU_INTERFACE_NUMBER(LinkNodeMap, 188);
ZU_INTERFACE_NUMBER(LinkMapMap, 189);
// The prefix doesn't tell the two groups apart, only the number does: this name begins with Zu but
// stands among those above 100.
ZU_INTERFACE_NUMBER(ZuExtraStat, 190);
ZU_INTERFACE_NUMBER(WinZipDecryptStream, 191);
ZU_INTERFACE_NUMBER(LZMACompressStream, 192);
ZU_INTERFACE_NUMBER(LZMAExtractStream, 193);
ZU_INTERFACE_NUMBER(PPMdCompressStream, 194);
ZU_INTERFACE_NUMBER(PPMdExtractStream, 195);
ZU_INTERFACE_NUMBER(FileSystem, 199);
ZU_INTERFACE_NUMBER(BlockStream, 200);
ZU_INTERFACE_NUMBER(SelectStream, 201);
ZU_INTERFACE_NUMBER(ExtractArchiveItemStream, 202);
ZU_INTERFACE_NUMBER(CompressLZWExtractArchive, 203);
ZU_INTERFACE_NUMBER(LhaExtractArchive, 205);
ZU_INTERFACE_NUMBER(WavPackExtractStream, 206);
ZU_INTERFACE_NUMBER(ZOS_CMPSCExtractStream, 208);
ZU_INTERFACE_NUMBER(ArjExtractStream, 209);
ZU_INTERFACE_NUMBER(SevenZipArchiveItem, 210);
ZU_INTERFACE_NUMBER(SevenZipExtractArchive, 211);
ZU_INTERFACE_NUMBER(PGPArchiveItem, 213);
ZU_INTERFACE_NUMBER(PGPExtractArchive, 214);
ZU_INTERFACE_NUMBER(PGPCreateArchive, 215);
ZU_INTERFACE_NUMBER(StreamWithHash, 216);
ZU_INTERFACE_NUMBER(DataLinkEx, 217);
ZU_INTERFACE_NUMBER(BaseCert, 218);
ZU_INTERFACE_NUMBER(BaseCertOpenSSL, 219);
ZU_INTERFACE_NUMBER(BaseCertStore, 220);
ZU_INTERFACE_NUMBER(CertStoreApple, 223);
ZU_INTERFACE_NUMBER(PGPCert, 224);
ZU_INTERFACE_NUMBER(X509CertApple, 226);
ZU_INTERFACE_NUMBER(CertStoreCollection, 230);
// The highest number in use, so 232 is free for a next entry. It has to stand above the #undef,
// after which the macro is gone.
ZU_INTERFACE_NUMBER(ZuCertificateStoreUpdate, 231);

#undef ZU_INTERFACE_NUMBER

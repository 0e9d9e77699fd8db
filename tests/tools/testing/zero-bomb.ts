import { constants, deflateRawSync } from 'node:zlib';
import type { Packer } from '../../../platform/cloud/hub/package-formats.ts';
import { zipArchive } from '../../../platform/cloud/hub/zip-archive.ts';

const END_RECORD_BYTES = 22;

/** Creates an archive whose last entry has the declared size of the listing, but unpacks to this many MiB of zeros. */
export function zeroBomb(mebibytes: number): Packer {
  const block = deflateRawSync(Buffer.alloc(1024 * 1024), { finishFlush: constants.Z_FULL_FLUSH });
  const zeros = Buffer.concat([...Array<Buffer>(mebibytes).fill(block), deflateRawSync('')]);
  return (entries) => {
    const zip = Buffer.from(zipArchive(entries));
    const endRecord = zip.length - END_RECORD_BYTES;
    const directoryStart = zip.readUInt32LE(endRecord + 16);
    const central = zip.lastIndexOf('PK\x01\x02');
    const local = zip.readUInt32LE(central + 42);
    const dataStart = directoryStart - zip.readUInt32LE(central + 20);
    zip.writeUInt32LE(zeros.length, local + 18);
    zip.writeUInt32LE(zeros.length, central + 20);
    zip.writeUInt32LE(dataStart + zeros.length, endRecord + 16);
    return Buffer.concat([zip.subarray(0, dataStart), zeros, zip.subarray(directoryStart)]);
  };
}

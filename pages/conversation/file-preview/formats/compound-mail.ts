import { CFB } from '@e965/xlsx';
import { decodeText } from '@velmor/shared/text-encoding';
import { type Mail, mailboxText } from './mail.ts';

/** The MAPI property ids that a ".msg" file names its streams by. */
const PROPERTY = {
  subject: '0037',
  senderName: '0C1A',
  senderAddress: '0C1F',
  senderSmtpAddress: '5D01',
  to: '0E04',
  cc: '0E03',
  text: '1000',
  html: '1013',
  attachmentData: '3701',
  attachmentName: '3707',
  attachmentShortName: '3704',
  attachmentType: '370E',
  contentId: '3712',
};
const UNICODE = '001F';
const ANSI = '001E';
const BINARY = '0102';

/** Values of a fixed size are stored together in one stream, as records after a header. */
const FIXED_HEADER_BYTES = 32;
const FIXED_RECORD_BYTES = 16;
const SUBMIT_TIME_TAG = 0x00390040;
const MS_FROM_1601_TO_1970 = 11_644_473_600_000;

/** The fields of the library's untyped container that are used here. */
interface CompoundFile {
  FullPaths: string[];
  FileIndex: { content?: ArrayLike<number> }[];
}

/** Reads a ".msg" file. A body that exists only as RTF is shown by its plain text. */
export function readCompoundMail(bytes: Uint8Array): Mail {
  const { FullPaths, FileIndex }: CompoundFile = CFB.read(bytes, { type: 'buffer' });
  const streams = new Map(
    FullPaths.map((path, index) => [path.replace(/^[^/]*\//, ''), Uint8Array.from(FileIndex[index]?.content ?? [])]),
  );
  const streamOf = (id: string, type: string, folder = '') => streams.get(`${folder}__substg1.0_${id}${type}`);
  const textOf = (id: string, folder = '') => {
    const unicode = streamOf(id, UNICODE, folder);
    const other = streamOf(id, ANSI, folder) ?? streamOf(id, BINARY, folder) ?? new Uint8Array();
    return (unicode ? new TextDecoder('utf-16le').decode(unicode) : decodeText(other)).replaceAll('\0', '');
  };
  const attachmentFolders = [...streams.keys()].filter((path) => /^__attach_version1\.0_[^/]+\/$/.test(path));
  return {
    subject: textOf(PROPERTY.subject),
    from: mailboxText(
      textOf(PROPERTY.senderName),
      textOf(PROPERTY.senderSmtpAddress) || textOf(PROPERTY.senderAddress),
    ),
    to: textOf(PROPERTY.to),
    cc: textOf(PROPERTY.cc),
    date: submitTimeOf(streams.get('__properties_version1.0')),
    html: textOf(PROPERTY.html),
    text: textOf(PROPERTY.text),
    attachments: attachmentFolders.map((folder) => ({
      name: textOf(PROPERTY.attachmentName, folder) || textOf(PROPERTY.attachmentShortName, folder),
      contentId: textOf(PROPERTY.contentId, folder),
      content: new Blob([streamOf(PROPERTY.attachmentData, BINARY, folder) ?? ''], {
        type: textOf(PROPERTY.attachmentType, folder),
      }),
    })),
  };
}

function submitTimeOf(records = new Uint8Array()): Date | undefined {
  const view = new DataView(records.buffer);
  for (let at = FIXED_HEADER_BYTES; at + FIXED_RECORD_BYTES <= records.length; at += FIXED_RECORD_BYTES) {
    if (view.getUint32(at, true) !== SUBMIT_TIME_TAG) continue;
    // The value counts units of 100 nanoseconds.
    return new Date(Number(view.getBigUint64(at + 8, true) / 10_000n) - MS_FROM_1601_TO_1970);
  }
  return undefined;
}

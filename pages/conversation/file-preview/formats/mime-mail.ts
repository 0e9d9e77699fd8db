/*
 * Parses a MIME message with postal-mime and maps it to the shared `Mail` shape, in which missing
 * texts and addresses are empty strings and only the date may be undefined.
 */
import PostalMime, { type Address } from 'postal-mime';
import { type Mail, mailboxText } from './mail.ts';

/** Reads an ".eml" file. */
export async function readMimeMail(bytes: Uint8Array): Promise<Mail> {
  const { subject = '', from, to, cc, date, html = '', text = '', attachments } = await PostalMime.parse(bytes);
  return {
    subject,
    from: listOf(from && [from]),
    to: listOf(to),
    cc: listOf(cc),
    date: date ? new Date(date) : undefined,
    html,
    text,
    attachments: attachments.map(({ filename, contentId = '', mimeType, content }) => ({
      name: filename || mimeType,
      contentId: contentId.replace(/^<|>$/g, ''),
      content: new Blob([typeof content === 'string' ? content : new Uint8Array(content)], { type: mimeType }),
    })),
  };
}

/**
 * A group is replaced by its members, so its own name is not shown.
 */
function listOf(addresses: Address[] = []): string {
  return addresses
    .flatMap((each) => each.group ?? [each])
    .map(({ name, address }) => mailboxText(name, address))
    .join(', ');
}

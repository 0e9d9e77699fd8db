export interface Mail {
  subject: string;
  from: string;
  to: string;
  cc: string;
  date?: Date;
  html: string;
  text: string;
  attachments: MailAttachment[];
}

interface MailAttachment {
  name: string;
  /** A part of the mail to which a "cid:" address in the HTML refers. */
  contentId: string;
  content: Blob;
}

export function mailboxText(name = '', address = ''): string {
  return name && address && name !== address ? `${name} <${address}>` : name || address;
}

/*
 * Shows a mail with its headers above and its body below. The extension picks the parser, which is
 * loaded only when needed, and both parsers give the same kind of object. Pictures that the HTML
 * refers to by content ID are then replaced with addresses of the attached bytes. What remains of
 * the attachments is listed by name, and a mail without HTML shows its plain text instead.
 */
import { Fragment } from 'react';
import { useTranslation } from '../../../shell/base/translation.ts';
import { EmbeddedPictures } from '../formats/embedded-pictures.ts';
import { parseForeignHtml } from '../formats/foreign-html.ts';
import type { Mail } from '../formats/mail.ts';
import { DocumentFrame, FLOWING_STYLES } from '../parts/document-frame.tsx';
import type { PreviewSource } from '../preview-source.ts';

export async function read(source: PreviewSource) {
  const bytes = await source.bytes();
  const mail =
    source.extension === 'msg'
      ? (await import('../formats/compound-mail.ts')).readCompoundMail(bytes)
      : await (await import('../formats/mime-mail.ts')).readMimeMail(bytes);
  // A parser may accept a file that is no mail. One without subject, sender and recipient counts
  // as damaged.
  if (!mail.subject && !mail.from && !mail.to) throw new Error('The file has no mail headers');

  const body = mail.html ? parseForeignHtml(mail.html) : undefined;
  // The search below runs over the full `mail.attachments`, not over this set, so a picture used
  // twice in the body is found both times. Its second removal from the set does nothing.
  const listed = new Set(mail.attachments);
  const pictures = new EmbeddedPictures();
  for (const picture of body?.querySelectorAll('img') ?? []) {
    const inline = mail.attachments.find(({ contentId }) => picture.getAttribute('src') === `cid:${contentId}`);
    if (!inline) continue;
    picture.src = await pictures.addressOf(inline.content);
    listed.delete(inline);
  }
  return <MailView mail={{ ...mail, attachments: [...listed] }} body={body} />;
}

function MailView({ mail, body }: { mail: Mail; body?: Element }) {
  const { t, i18n } = useTranslation();
  const subject = mail.subject || t('filePreview.noSubject');
  // An unreadable date has the time NaN, which is falsy, so its row is left out like that of any
  // other empty field.
  const date =
    mail.date?.getTime() && mail.date.toLocaleString(i18n.language, { dateStyle: 'long', timeStyle: 'short' });
  const fields = [
    ['from', mail.from],
    ['to', mail.to],
    ['cc', mail.cc],
    ['date', date || ''],
    ['attachments', mail.attachments.map(({ name }) => name).join(', ')],
  ] as const;
  return (
    <article className="flex h-full select-text flex-col">
      <header className="max-h-2/5 shrink-0 overflow-y-auto border-line border-b px-5 py-4 wrap-anywhere">
        <h2 className="text-title">{subject}</h2>
        <dl className="mt-2 grid grid-cols-[max-content_1fr] gap-x-3 gap-y-0.5 text-row">
          {fields
            .filter(([, value]) => value)
            .map(([name, value]) => (
              <Fragment key={name}>
                <dt className="text-ink-3">{t(`filePreview.${name}`)}</dt>
                <dd className="text-ink-2">{value}</dd>
              </Fragment>
            ))}
        </dl>
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto">
        {body ? (
          <DocumentFrame title={subject} content={body} styles={`${FLOWING_STYLES} body { max-width: none; }`} />
        ) : (
          <p className="whitespace-pre-wrap px-5 py-4 text-reading wrap-anywhere">{mail.text}</p>
        )}
      </div>
    </article>
  );
}

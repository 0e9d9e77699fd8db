/*
 * Shows what the model did for an answer: a list of its steps, and separately the pictures it
 * generated. `Step` chooses a look by the type, name and address of a step and hands it to `Row`,
 * which places a mark on the vertical line of the list. `AnswerImage` draws the pictures in both
 * places, but only `GeneratedImages` joins them in one preview group.
 */
import type { AnswerStep } from '@velmor/shared/actions/cloud-chat';
import { Image } from 'antd';
import { Check, Globe, ImageIcon, Search } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { ExternalLink } from '../../shell/kit/external-link.tsx';
import { isWebAddress } from '../model/web-address.ts';

const GENERATED_IMAGE = 'generate_image_result';

/** The steps of the model before its answer. */
export function AnswerStepTimeline({ steps }: { steps: readonly AnswerStep[] }) {
  const { t } = useTranslation();
  return (
    <ol className="relative flex select-text flex-col gap-2 text-ink-2 text-row before:absolute before:inset-y-2 before:left-1.75 before:w-px before:bg-line-2">
      {steps.map((step, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: steps are only ever added at the end.
        <Step key={index} step={step} />
      ))}
      {steps.length > 0 && <Row mark={<Check size={14} className="text-ok" />}>{t('common.done')}</Row>}
    </ol>
  );
}

function Step({ step: { type, name, message, url } }: { step: AnswerStep }) {
  const { t } = useTranslation();
  // Tested before the type 'tool', so a generated picture is shown whatever the type of its step.
  // With that name but no address, the step falls through to the looks below. A step of type
  // 'image' is caught here even without an address and then shows its message alone.
  if (type === 'image' || (name === GENERATED_IMAGE && url)) {
    return (
      <Row mark={<ImageIcon size={14} />}>
        {message}
        {url && <AnswerImage url={url} />}
      </Row>
    );
  }
  if (type !== 'tool') return <Row mark={<span className="size-1.75 rounded-full bg-think" />}>{message}</Row>;
  return (
    <Row mark={<Search size={14} />}>
      {t('chat.searchedWebs')}
      <span className="mt-1 flex items-center gap-1.5 text-ink-3">
        <Globe size={12} className="shrink-0" />
        {message}
      </span>
      {url && <SourceChip url={url} />}
    </Row>
  );
}

function SourceChip({ url }: { url: string }) {
  const look = 'mt-1 inline-block max-w-full truncate rounded-4 bg-surface-2 px-2 text-cap';
  const host = url.split('/')[2] ?? url;
  // Anything but a web address stays plain text and cannot be clicked.
  if (!isWebAddress(url)) return <span className={look}>{host}</span>;
  return (
    <ExternalLink to={url} className={look}>
      {host}
    </ExternalLink>
  );
}

/**
 * The mark has the background of the surface, so it interrupts the line that the list draws behind
 * it.
 */
function Row({ mark, children }: { mark: ReactNode; children: ReactNode }) {
  return (
    <li className="relative flex items-start gap-3">
      <span className="mt-0.75 grid size-3.5 shrink-0 place-items-center bg-surface text-ink-3">{mark}</span>
      <span className="min-w-0 flex-1 whitespace-pre-wrap wrap-anywhere">{children}</span>
    </li>
  );
}

/** The pictures of an answer. A click enlarges one. */
export function GeneratedImages({ steps }: { steps: readonly AnswerStep[] }) {
  // Both the name and an address are needed. A step that is a picture by its type alone appears in
  // the timeline but not here.
  const images = steps.filter(({ name, url }) => name === GENERATED_IMAGE && url);
  if (images.length === 0) return null;
  return (
    <Image.PreviewGroup>
      <div className="mt-3 flex flex-wrap gap-2">
        {images.map(({ url = '' }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: one picture may come twice, and none ever moves.
          <AnswerImage key={index} url={url} />
        ))}
      </div>
    </Image.PreviewGroup>
  );
}

function AnswerImage({ url }: { url: string }) {
  const { t } = useTranslation();
  return (
    <Image
      src={url}
      alt=""
      width={240}
      classNames={{ root: 'block overflow-hidden rounded-8 border border-line' }}
      preview={{ mask: t('chat.clickPreview') }}
    />
  );
}

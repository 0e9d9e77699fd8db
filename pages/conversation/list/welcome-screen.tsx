/*
 * Renders a badge or the wordmark with a headline below. A preset that has a style supplies the
 * badge and the subtitle; otherwise the wordmark and a default subtitle appear. While the
 * workspace is being prepared, a waving text replaces the subtitle, whatever the preset.
 */
import { useTranslation } from '../../shell/base/translation.ts';
import { BrandWordmark } from '../../shell/kit/brand.tsx';
import { getPresetStyle } from '../../work-area/model/preset-styles.ts';

/**
 * The delay grows by this much per character: the one at index 4 starts after 220 ms.
 */
const WAVE_STEP_MS = 55;

interface WelcomeScreenProps {
  preparing?: boolean;
  preset?: string | null;
}

/** What stands above the composer while there is no message yet. */
export function WelcomeScreen({ preparing = false, preset }: WelcomeScreenProps) {
  const { t } = useTranslation();
  const style = getPresetStyle(preset);
  return (
    <div className="flex flex-col items-center gap-2.5 px-6 text-center">
      {style ? (
        <span
          className="rounded-full px-3 py-0.75 text-row"
          style={{ background: style.welcomeBadgeBg, color: style.welcomeBadgeColor }}
        >
          {t(style.welcomeBadgeTextKey)}
        </span>
      ) : (
        <BrandWordmark className="text-ink-3" />
      )}
      <h2 className="text-balance text-hero">
        {preparing ? (
          <WavingText text={t('session.preparingWorkspace')} />
        ) : (
          t(style?.welcomeSubtitleKey ?? 'halden.welcome.subtitle')
        )}
      </h2>
    </div>
  );
}

/** Animates each character separately. The characters of a Latin word stay on one line. */
function WavingText({ text }: { text: string }) {
  // A run of ASCII characters takes one following space with it, and any other character takes a
  // following '，' or '。', so that no line starts with one: 'Hi 你好。' becomes 'Hi ', '你', '好。'. The
  // pieces are hidden from screen readers, which get the label. A plain space at the end of an
  // inline block would collapse, hence the no-break space.
  return (
    <span role="status" aria-label={text}>
      {[...text.matchAll(/[!-~]+ ?|.[，。]?/gu)].map(({ 0: word, index: start }) => (
        <span key={start} aria-hidden className="inline-block">
          {[...word].map((character, offset) => (
            <span
              // biome-ignore lint/suspicious/noArrayIndexKey: a character has no identity but its position
              key={offset}
              className="inline-block motion-safe:animate-welcome-word-wave"
              style={{ animationDelay: `${(start + offset) * WAVE_STEP_MS}ms` }}
            >
              {character === ' ' ? '\u00a0' : character}
            </span>
          ))}
        </span>
      ))}
    </span>
  );
}

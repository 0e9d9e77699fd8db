import { cronToText } from '../model/cron/run-texts.ts';

/** A view, so that others can load the describer's library only when they need it. */
export function CronText({ cron }: { cron: string }) {
  return cronToText(cron);
}

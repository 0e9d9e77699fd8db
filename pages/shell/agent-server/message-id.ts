const IDS_PER_MILLISECOND = 4096;

let counter = 0;

/** Ids of one page compare as texts in the order in which they were made. */
export function newMessageId(): string {
  counter = Math.max(Date.now() * IDS_PER_MILLISECOND, counter + 1);
  const time = counter.toString(16).padStart(12, '0').slice(-12);
  return `msg_${time}${crypto.randomUUID().replaceAll('-', '').slice(0, 14)}`;
}

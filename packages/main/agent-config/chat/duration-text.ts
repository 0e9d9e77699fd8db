/** A time span in milliseconds as the chat shows it: "1小时2分钟5秒". Days are left out. */
export function formatDuration(start: number, end: number): string {
  const seconds = Math.floor((end - start) / 1000);
  const [h, m, s] = [Math.floor(seconds / 3600) % 24, Math.floor(seconds / 60) % 60, seconds % 60];
  if (h > 0) return `${h}小时${m}分钟${s}秒`;
  return m > 0 ? `${m}分钟${s}秒` : `${s}秒`;
}

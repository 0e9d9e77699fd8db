/**
 * Takes over a change of the computer's time zone, and gives its name. Node.js reads it only once, so a program that runs
 * for weeks would keep that of its start. A zone that the user has set for the program stays.
 */
export function followTimeZone(): string {
  // Any change of the variable makes Node.js read the zone again, also this one, which changes nothing.
  if (process.env.TZ === undefined) delete process.env.TZ;
  return Intl.DateTimeFormat().resolvedOptions().timeZone;
}

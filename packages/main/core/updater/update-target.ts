/**
 * Translates Node's names for the system and the processor into one row of a fixed table, which
 * holds the feed's path. The target type is derived from the rows, so adding a row extends it.
 */
const updateChannels = [
  { channel: 'mac-intel', platform: 'mac', arch: 'x64', releasePath: 'release/mac/x64' },
  { channel: 'mac-arm', platform: 'mac', arch: 'arm64', releasePath: 'release/mac/arm64' },
  { channel: 'windows-x64', platform: 'win', arch: 'x64', releasePath: 'release/win/x64' },
  { channel: 'windows-arm', platform: 'win', arch: 'arm64', releasePath: 'release/win/arm64' },
  { channel: 'linux-x64', platform: 'linux', arch: 'x64', releasePath: 'release/linux/x64' },
  { channel: 'linux-arm64', platform: 'linux', arch: 'arm64', releasePath: 'release/linux/arm64' },
] as const;

export type UpdateTarget = (typeof updateChannels)[number];

const PLATFORMS: Partial<Record<string, UpdateTarget['platform']>> = { darwin: 'mac', win32: 'win', linux: 'linux' };

/** Returns the update feed for an operating system and a processor. */
export function resolveUpdateTarget(os: string = process.platform, arch: string = process.arch): UpdateTarget {
  // Tested first, so a pair wrong in both parts, such as aix/ia32, is reported for its processor.
  if (arch !== 'x64' && arch !== 'arm64') throw new Error(`Unsupported update architecture: ${os}/${arch}`);
  const platform = PLATFORMS[os];
  if (!platform) throw new Error(`Unsupported update platform: ${os}/${arch}`);
  // For win32 and arm64, the platform is 'win' and the row found has 'release/win/arm64'.
  const target = updateChannels.find((row) => row.platform === platform && row.arch === arch);
  // Each platform has both processors at present, so this guards against a row being removed.
  if (!target) throw new Error(`Missing update target configuration: ${os}/${arch}`);
  return target;
}

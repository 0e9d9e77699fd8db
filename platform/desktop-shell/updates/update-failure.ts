/*
 * Holds the texts for the reasons an update can stop, and the two errors that carry them. An
 * UpdateFailure keeps its reason as a key, so the code that throws it needs no language, and the
 * client picks the translation when it reports the error.
 */
import type { Language } from '@velmor/shared/actions/window';

/**
 * `satisfies` makes the compiler demand a text in each language, yet keeps the exact keys, from
 * which the constructor below takes its permitted reasons.
 */
const TEXTS = {
  insecureFeed: {
    zh: '更新服务器必须使用 https。',
    en: 'The update server must use https.',
  },
  noAnswer: {
    zh: '更新服务器没有响应，请稍后再试。',
    en: 'The update server did not answer. Try again later.',
  },
  badRecord: {
    zh: '无法读取更新服务器的响应。',
    en: 'The answer of the update server cannot be read.',
  },
  noKey: {
    zh: '此副本没有用于验证更新的公钥，无法安装更新。',
    en: 'This copy has no public key to verify updates with, so it installs none.',
  },
  badSignature: {
    zh: '更新的签名无效，未安装任何内容。',
    en: 'The signature of the update is not valid. Nothing was installed.',
  },
  badDigest: {
    zh: '下载的更新已损坏（大小或校验值不符），未安装任何内容。',
    en: 'The download is damaged: its size or checksum is wrong. Nothing was installed.',
  },
  unsafeArchive: {
    zh: '更新包含有不安全的路径或链接，未安装任何内容。',
    en: 'The update holds an unsafe path or link. Nothing was installed.',
  },
  wrongContent: {
    zh: '更新包中没有适用于此系统的该版本，未安装任何内容。',
    en: 'The update does not hold this version for this system. Nothing was installed.',
  },
  notInstalled: {
    zh: '此副本从源码目录运行，不会自行更新。请用 git pull 更新。',
    en: 'This copy runs from a checkout and does not replace itself. Update it with git pull.',
  },
  nothingFound: {
    zh: '尚未发现更新，请先检查更新。',
    en: 'No update has been found. Check for updates first.',
  },
  nothingDownloaded: {
    zh: '尚未下载更新。',
    en: 'No update has been downloaded.',
  },
} satisfies Record<string, Record<Language, string>>;

/** A reason for which the client refuses to continue. Its message is in English. */
export class UpdateFailure extends Error {
  constructor(private readonly reason: keyof typeof TEXTS) {
    super(TEXTS[reason].en);
  }

  /**
   * The result is a plain Error and no longer an UpdateFailure, so a second pass through the
   * client's translation leaves it unchanged.
   */
  translated(language: Language): Error {
    return new Error(TEXTS[this.reason][language]);
  }
}

export class CancellationError extends Error {
  /**
   * Lets a receiver tell a cancellation from a failure without comparing the message.
   */
  override readonly name = 'CancellationError';

  constructor() {
    super('The download was cancelled.');
  }
}

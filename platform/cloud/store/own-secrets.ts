import { generateKeyPairSync, randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { DocumentFolder } from './document-folder.ts';

interface OwnSecrets {
  /** The key that the hub requires in the header "X-API-Key". */
  hubKey: string;
  /** Signs the tokens of the console and of the balance page. */
  tokenKey: string;
  /** The private Ed25519 key as PEM that signs the update feed. */
  releaseKey: string;
}

/** Made at the first start with a folder, and the same from then on. */
export function ownSecrets(data: string): OwnSecrets {
  const folder = new DocumentFolder<OwnSecrets>(join(data, 'secrets'));
  return (
    folder.get('cloud') ??
    folder.save('cloud', {
      hubKey: randomBytes(24).toString('hex'),
      tokenKey: randomBytes(32).toString('hex'),
      releaseKey: generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    })
  );
}

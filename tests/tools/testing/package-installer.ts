// A program that installs a skill and teams without end, to be killed in the middle.
import { renameSync, rmSync } from 'node:fs';
import { hubInstallers } from './hub-installers.ts';

const [folder = '', origin = '', apiKey = '', ...teamSlugs] = process.argv.slice(2);
const { skills, teams } = hubInstallers(folder, origin, apiKey);

async function installSkills(): Promise<never> {
  for (let round = 0; ; round++) {
    const { code, msg } = await skills.downloadSkill('sample', undefined, `${(round % 2) + 1}.0.0`);
    if (code !== 0) throw new Error(msg);
    console.log('installed');
  }
}

/** Each version is moved out of the cache again, so that the next install has to build it. */
async function installTeam(slug: string): Promise<never> {
  for (;;) {
    const { cacheDirectory } = await teams.install(slug);
    const discarded = `${folder}/discarded-${slug}`;
    rmSync(discarded, { recursive: true, force: true });
    renameSync(cacheDirectory, discarded);
  }
}

await Promise.all([installSkills(), ...teamSlugs.map(installTeam)]);

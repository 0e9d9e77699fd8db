// Installs one package again and again until it is killed. It prints how long each installation takes.
import { readFileSync, renameSync, rmSync } from 'node:fs';
import { setImmediate } from 'node:timers/promises';
import { deserialize } from 'node:v8';
import { hubInstallers } from './hub-installers.ts';

const [folder = '', answersFile = '', teamSlug] = process.argv.slice(2);
const { hub, skills, teams } = hubInstallers(folder, '', '');

// The hub's recorded answers, by the JSON of their requests. The HTTP client is not loaded, because that would take
// most of each start.
const answers = deserialize(readFileSync(answersFile));
hub.ostrelRequest = (request: object) => setImmediate(answers.get(JSON.stringify(request)));

async function installSkill(round: number): Promise<void> {
  const { code, msg } = await skills.downloadSkill('sample', undefined, `${(round % 2) + 1}.0.0`);
  if (code !== 0) throw new Error(msg);
}

/** The version is moved out of the cache again, so that the next installation has to build it. */
async function installTeam(slug: string): Promise<void> {
  const { cacheDirectory } = await teams.install(slug);
  const discarded = `${folder}/discarded`;
  rmSync(discarded, { recursive: true, force: true });
  renameSync(cacheDirectory, discarded);
}

for (let round = 0; ; round++) {
  const start = Date.now();
  await (teamSlug ? installTeam(teamSlug) : installSkill(round));
  console.log(Date.now() - start);
}

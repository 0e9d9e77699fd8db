/*
 * Serves the stored releases for download and takes new ones through the "/__dev" routes. Each
 * known folder gets its own route, where "latest.json" is built on request and any other name is
 * looked up among the stored files. Publishing checks the body first and then hands the decoded
 * bytes to the store, which the download routes read.
 */
import { Hono } from 'hono';
import { z } from 'zod';
import { originOf } from '../http/listener.ts';
import { jsonOf } from '../http/request-content.ts';
import { OFFICE_FOLDER, type Releases } from './releases.ts';

const PLATFORMS = ['mac', 'win', 'linux'] as const;
const ARCHES = ['x64', 'arm64'] as const;

/**
 * Must start with a letter, digit or underscore and can hold no slash, so "../x" fails and a name
 * stays one path segment.
 */
const BareName = z.string().regex(/^\w[\w.+-]*$/);
const Package = z.object({ arch: z.enum(ARCHES), version: BareName, content: z.base64() });
const AppPackage = Package.extend({ platform: z.enum(PLATFORMS), file: BareName });
const OfficePackage = Package.extend({
  app: z.enum(['fennor', 'gravik', 'hollet', 'pimsey']),
  platform: z.enum(['windows', 'linux', 'macos']),
  format: z.enum(['msi', 'deb', 'rpm', 'dmg']),
});

/** The update feed of the program and the releases of the office apps. Both are empty until something is published. */
export function releaseRoutes(releases: Releases): Hono {
  const routes = new Hono();

  // Six program folders, such as "linux/arm64", and the office folder. A folder outside this list
  // has no route and ends in a 404.
  for (const folder of [
    ...PLATFORMS.flatMap((platform) => ARCHES.map((arch) => `${platform}/${arch}`)),
    OFFICE_FOLDER,
  ]) {
    routes.get(`/release/${folder}/:file`, (c) => {
      const file = c.req.param('file');
      if (file !== 'latest.json') return releases.download(folder, file) ?? c.notFound();
      return c.json(folder === OFFICE_FOLDER ? releases.officeManifest(originOf(c)) : releases.feedRecord(folder));
    });
  }

  routes.get('/__dev/release-key', (c) => c.json({ publicKey: releases.publicKey() }));
  routes.post('/__dev/release', (c) => {
    const { platform, arch, file, version, content } = AppPackage.parse(jsonOf(c));
    releases.publish({ folder: `${platform}/${arch}`, file, version }, Buffer.from(content, 'base64'));
    return c.json({ ok: true });
  });
  routes.post('/__dev/office-release', (c) => {
    // What remains after taking out version and content is the target, which names the file, as in
    // "fennor-1.1.0-linux-x64.deb", and also tells the store which earlier package to replace.
    const { version, content, ...target } = OfficePackage.parse(jsonOf(c));
    const file = `${target.app}-${version}-${target.platform}-${target.arch}.${target.format}`;
    releases.publish({ folder: OFFICE_FOLDER, file, version, target }, Buffer.from(content, 'base64'));
    return c.json({ ok: true });
  });

  return routes;
}

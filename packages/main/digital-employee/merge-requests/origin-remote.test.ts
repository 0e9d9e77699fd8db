import { expect, it } from 'vitest';
import { parseOriginRemote, remoteForDisplay } from './origin-remote.ts';

it.each([
  ['git@git.example.com:group/project.git', 'git.example.com', 'group/project'],
  [' https://Git.example.com/group/sub/project.git/ ', 'git.example.com', 'group/sub/project'],
  ['https://user:token@git.example.com/group/project', 'git.example.com', 'group/project'],
  ['https://git.example.com:8443/group/project.git', 'git.example.com:8443', 'group/project'],
  ['https://git.example.com/%E7%BB%84/project', 'git.example.com', '组/project'],
])('reads %s', (address, host, project) => {
  expect(parseOriginRemote(address)).toEqual({ host, project });
});

it.each(['ssh://git@git.example.com/a/b.git', '/srv/git/project.git', 'https://git.example.com/', ''])(
  'does not know the service behind "%s"',
  (address) => {
    expect(parseOriginRemote(address)).toBeNull();
  },
);

it('shows an address without who signs in', () => {
  expect(remoteForDisplay('ssh://user:p@ss@git.example.com/a.git')).toBe('ssh://git.example.com/a.git');
});

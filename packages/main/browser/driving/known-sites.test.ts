import { expect, test } from 'vitest';
import { KnownSites } from './known-sites.ts';

const QUIZ = 'https://quiz.example';
const WIKI = 'https://wiki.example';

test('what one agent has seen in a shared tab is unknown to another', () => {
  const sites = new KnownSites();
  const [asker, helper] = [{ sessionID: 'asker' }, { sessionID: 'helper' }];
  sites.noteLook(asker, QUIZ);
  sites.noteLook(helper, WIKI);
  expect([sites.decidedOn(asker), sites.decidedOn(helper)]).toEqual([QUIZ, WIKI]);
});

test('all calls of one message are judged by what was known before the first, except where the agent itself has gone', () => {
  const sites = new KnownSites();
  const first = { messageID: '1' };
  sites.noteAddress({}, `${QUIZ}/start`);
  expect(sites.decidedOn(first)).toBe(QUIZ);
  sites.noteLook(first, WIKI);
  expect([sites.decidedOn(first), sites.decidedOn({ messageID: '2' })]).toEqual([QUIZ, WIKI]);
  sites.noteAddress({ messageID: '2' }, `${QUIZ}/next`);
  expect(sites.decidedOn({ messageID: '2' })).toBe(QUIZ);
});

test('a site is no longer known after the tab has shown another one', () => {
  const sites = new KnownSites();
  const first = { messageID: '1' };
  sites.noteLook({}, WIKI);
  sites.noteNavigation(`${WIKI}/search`);
  expect(sites.decidedOn(first)).toBe(WIKI);
  sites.noteNavigation(QUIZ);
  sites.noteNavigation(`${WIKI}/delete`);
  expect([sites.decidedOn(first), sites.decidedOn({})]).toEqual([null, null]);
});

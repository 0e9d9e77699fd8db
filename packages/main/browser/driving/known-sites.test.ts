/*
 * Checks which site each agent is held to know in a shared tab, as looks, visits and navigations
 * arrive in different orders. Callers without a `sessionID` share one entry.
 */
import { expect, test } from 'vitest';
import { KnownSites } from './known-sites.ts';

/**
 * Bare origins, without a closing slash, because `noteLook` stores them as given and
 * `noteNavigation` compares them with `siteOf` results.
 */
const QUIZ = 'https://quiz.example';
const WIKI = 'https://wiki.example';

test('what one agent has seen in a shared tab is unknown to another', () => {
  const sites = new KnownSites();
  const [asker, helper] = [{ sessionID: 'asker' }, { sessionID: 'helper' }];
  sites.noteLook(asker, QUIZ);
  sites.noteLook(helper, WIKI);
  expect([sites.decisionOn(asker).site, sites.decisionOn(helper).site]).toEqual([QUIZ, WIKI]);
});

test('all calls of one message are judged by what was known before the first, except where the agent itself has gone', () => {
  const sites = new KnownSites();
  const first = { messageID: '1' };
  sites.noteAddress({}, `${QUIZ}/start`, QUIZ);
  expect(sites.decisionOn(first).site).toBe(QUIZ);
  sites.noteLook(first, WIKI);
  // The order matters: asking for message 2 replaces the stored decision, so message 1 has to be
  // asked first.
  expect([sites.decisionOn(first).site, sites.decisionOn({ messageID: '2' }).site]).toEqual([QUIZ, WIKI]);
  sites.noteAddress({ messageID: '2' }, `${QUIZ}/next`, QUIZ);
  expect(sites.decisionOn({ messageID: '2' }).site).toBe(QUIZ);
  // The address leads from QUIZ to WIKI, so neither site counts as known.
  sites.noteAddress({}, `${QUIZ}/away`, WIKI);
  expect(sites.decisionOn({}).site).toBe(null);
});

test('a site is no longer known after the tab has shown another one', () => {
  const sites = new KnownSites();
  const first = { messageID: '1' };
  sites.noteLook({}, WIKI);
  sites.noteNavigation(`${WIKI}/search`);
  const waiting = sites.decisionOn(first);
  expect(waiting.site).toBe(WIKI);
  sites.noteNavigation(QUIZ);
  // Coming back to WIKI restores nothing, and `waiting` is the stored object itself, so a call
  // already under way sees the null too.
  sites.noteNavigation(`${WIKI}/delete`);
  expect([waiting.site, sites.decisionOn(first).site, sites.decisionOn({}).site]).toEqual([null, null, null]);
});

/*
 * Renders the same market skill as installed and as not installed, and compares the text of the
 * two cards.
 */
import { render } from '@testing-library/react';
import { expect, test } from 'vitest';
import type { MarketSkill } from '../model/skills/skill-records.ts';
import { MarketSkillCard } from './skill-cards.tsx';

test("an installed skill is not shown with the hub's latest version, which it may not have", () => {
  // The cast allows an item with just the fields that matter here.
  const item = { slug: 'weekly', name: 'weekly', version: '1.1.0' } as unknown as MarketSkill;
  const ignore = () => {};
  const textOf = (installed: boolean) => {
    const card = (
      <MarketSkillCard item={item} installed={installed} installing={false} onInstall={ignore} onDetail={ignore} />
    );
    // Each render has its own container, so the second text does not include the first card.
    return render(card).container.textContent;
  };
  expect(textOf(false)).toContain('v1.1.0');
  expect(textOf(true)).not.toContain('v1.1.0');
});

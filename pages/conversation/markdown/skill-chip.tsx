/*
 * Draws a skill as a small inline label that shortens its text when space runs out.
 */
import { Sparkles } from 'lucide-react';
import { cn } from '../../shell/base/class-names.ts';
import type { WorkspaceSkill } from '../model/workspace-skill.ts';

/**
 * A missing or blank display name gives way to `name`, which the tooltip shows after a slash in
 * either case.
 */
export function SkillChip({ skill, className }: { skill: WorkspaceSkill; className?: string }) {
  return (
    <span
      title={`/${skill.name}`}
      className={cn(
        'inline-flex h-5.5 max-w-full items-center gap-1 rounded-4 bg-accent-soft px-1.5 align-middle font-medium text-accent-ink text-cap',
        className,
      )}
    >
      <Sparkles aria-hidden size={12} strokeWidth={1.75} className="shrink-0" />
      <span className="truncate">{skill.displayName?.trim() || skill.name}</span>
    </span>
  );
}

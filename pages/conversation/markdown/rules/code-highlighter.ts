/*
 * Wraps the core of highlight.js, which brings no languages of its own, and registers the few
 * grammars that are needed as soon as the module loads.
 */
import hljs from 'highlight.js/lib/core';
import bash from 'highlight.js/lib/languages/bash';
import css from 'highlight.js/lib/languages/css';
import diff from 'highlight.js/lib/languages/diff';
import java from 'highlight.js/lib/languages/java';
import javascript from 'highlight.js/lib/languages/javascript';
import json from 'highlight.js/lib/languages/json';
import plaintext from 'highlight.js/lib/languages/plaintext';
import python from 'highlight.js/lib/languages/python';
import sql from 'highlight.js/lib/languages/sql';
import typescript from 'highlight.js/lib/languages/typescript';
import xml from 'highlight.js/lib/languages/xml';
import yaml from 'highlight.js/lib/languages/yaml';
import { escapeHtml } from '../../model/card-html.ts';

/**
 * The keys are the names that `highlight` accepts, so they must match the grammar names in
 * code-highlight.ts. An unregistered name throws and ends as plain text.
 */
const GRAMMARS = { bash, css, diff, java, javascript, json, plaintext, python, sql, typescript, xml, yaml };

for (const [name, grammar] of Object.entries(GRAMMARS)) hljs.registerLanguage(name, grammar);

/** The code as HTML. Where the grammar fails, it is plain. */
export function highlight(code: string, language: string): string {
  try {
    // With ignoreIllegals, code that breaks the grammar's rules, such as an unfinished piece, is
    // still highlighted.
    return hljs.highlight(code, { language, ignoreIllegals: true }).value;
  } catch {
    // Callers insert the result as HTML, so the fallback has to be escaped too.
    return escapeHtml(code);
  }
}

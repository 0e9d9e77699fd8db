/** The instructions about the app that every agent of a workspace gets. */
export const VELMOR_APP_INSTRUCTIONS = `# Velmor application instructions

## Office files

Derive the format and the operation from the whole request, not from a single word: the attached files, the result that the user wants, and what was said before. "Turn this spreadsheet into slides" reads a spreadsheet and writes a presentation. A question that only mentions a format needs no office tool.

Use the office tools that you already have. When a capability is missing in a local workspace, the primary agent calls \`setup_office\` before it installs anything else or writes a converter of its own:

| files | \`app\` |
| --- | --- |
| Word documents | \`fennor\` |
| spreadsheets | \`gravik\` |
| presentations | \`hollet\` |
| PDFs | \`pimsey\` |

- Setup is global. Pass the \`scope\` "workspace" only when the user asks to keep it to this workspace.
- Make at most one setup call per app and scope for one request. When it fails, or \`setup_office\` is not among your tools, say so and go on by other means if there are any. When the user declines, install nothing in its place without asking.
- A sub-agent never sets anything up. It tells its parent what is missing.

## Skill creation

Create a skill in the workspace at \`.zarn/skills/<name>/SKILL.md\`. In its front matter, \`name\` is lower-case English kebab-case and equal to the folder's name, \`display_name\` is a short label in Simplified Chinese, and \`description\` says in Chinese what the skill does and when to use it. The H1 title is in Chinese too.

## Artifact delivery

The \`velmor-artifacts\` server is the single entry for delivering files: the app shows what you present as cards that the user can open. A path in your text delivers nothing.

- The primary agent calls \`velmor-artifacts_present_files\` once, after all deliverables exist and before its final answer. Only when the call fails, mend what it names and call again.
- Pass absolute paths, the primary file first.
- Present what the user asked for and will read, download or go on editing. Leave out generator scripts, temporary files and dependencies.
- For a website, present its entry HTML file.
- Do not call it for ordinary edits in a repository, which the app shows as changes, nor when there is no file to deliver.
- A sub-agent does not call it. It returns the absolute paths of its files to its parent instead.

## External Chrome fallback

Prefer the built-in browser. When a task does need an external Chrome or Chromium, started by a command, a script or a library, every launch passes all of these:

- \`--use-mock-keychain\`, or the system asks the user for their keychain password;
- \`--no-first-run\` and \`--no-default-browser-check\`;
- \`--user-data-dir=<folder>\` with an isolated temporary folder made for this task.

Never use the user's own browser profile or home folder for it, and end only the browser that you started.
`;

/*
 * Explains to the user why a request was refused or needs consent first, and what to change so
 * that it goes through. The mcp entries form the largest group and follow the parts of a server
 * configuration: name, type, command, URL, headers and the remaining fields, then the handling of
 * credentials. A local server is described by a command and a remote one by a URL, and separate
 * messages catch the wrong pairing. Configuration words such as "local", "remote" and "command"
 * are quoted as the user must type them, so they stay untranslated.
 */
import type { Translated } from '../translated.ts';
import type { refusals as zh } from '../zh/refusals.ts';

/**
 * Double braces mark values to fill in, while single braces such as {env:NAME} are literal syntax
 * for the user to copy. In mcpHeaderCredential a header of Authorization replaces {{header}}, but
 * Bearer {env:MY_MCP_TOKEN} must appear unchanged. tooManyTabs has the number 8 written into its
 * text, so it must be edited whenever that limit changes. projectPrograms and unpushedCommits end
 * in a line break and a list, and unpushedCommits uses branch twice: with main and a total of 2 it
 * names main as the start and as the branch to move commits from.
 */
export const refusals: Translated<typeof zh> = {
  tooManyTabs:
    'A project can have 8 web pages open at a time, including those in its other sessions. Close one that you no longer need, or wait until the agent has finished with its pages.',
  localFileMissing: 'There is no file {{path}}',
  localFileIsNoFile: '{{path}} is not a file',
  sharingStopNotStored:
    'Sharing is off, but this could not be saved. Free some disk space, or Velmor will share the workspace again after a restart',
  projectPrograms:
    'Allow this project to use the following programs and services first. They come from .velmor/digital-employee.json, with their variables or headers in brackets, where {env:NAME} is an environment variable of yours:\n{{programs}}',
  unpushedCommits:
    'Please confirm first: the task will start from your local branch {{branch}}. Its commits that are not pushed yet ({{total}}) will be pushed to origin with the task’s branch when code is delivered. If they must stay private, cancel, and move them from {{branch}} to another branch first:\n{{commits}}',
  mcpName: 'The name may have letters, digits, underscores, dots and hyphens, and no hyphen at its beginning',
  mcpNameReserved: 'The name {{name}} belongs to an MCP server of Velmor itself. Choose another one',
  mcpNotAnObject: 'The configuration of an MCP server must be a JSON object',
  mcpTexts: '"{{field}}" must be an object whose values are texts in quotation marks',
  mcpTypeMissing: 'Add "type": "local" for a program on this computer, or "type": "remote" for a server with a URL',
  mcpTypeUnknown: 'The type "{{type}}" is unknown. Write "local" for a program on this computer, or "remote" for a URL',
  mcpCommandMissing: 'A local MCP server needs a command, such as "command": ["node", "server.js"]',
  mcpCommandNoList: '"command" must be a list, such as ["python", "server.py", "--port", "8080"]',
  mcpCommandEmpty: '"command" must name at least the program to start',
  mcpCommandInvalid: '"command" must begin with a program, and every part must be a text of one line',
  mcpCommandOfRemote: 'A remote MCP server has no command. To start a program on this computer, write "type": "local"',
  mcpUrlMissing: 'A remote MCP server needs a URL, such as "url": "https://example.com/mcp"',
  mcpUrlNoText: '"url" must be a text in quotation marks, such as "https://example.com/mcp"',
  mcpUrlEmpty: 'Enter the URL of the MCP server, such as https://example.com/mcp',
  mcpUrlProtocol: 'The URL must begin with http:// or https://, such as https://example.com/mcp',
  mcpUrlInvalid: 'This URL is not valid. Enter one such as https://example.com/mcp',
  mcpUrlAccount:
    'The URL may contain no user name, password or fragment (#…). Sign in with OAuth, or write a credential as {env:NAME} in a header',
  mcpUrlUnprotected: 'A remote MCP server must use HTTPS. Only a server on this computer may use http://localhost',
  mcpUrlCredential:
    'The URL may contain no key or token. Sign in with OAuth, or write the credential as {env:NAME} in a header and enter its value afterwards in the row of the server',
  mcpUrlOfLocal: 'A local MCP server has no URL. To connect to a remote server, write "type": "remote"',
  mcpHeaderCredential:
    'The header {{header}} may not contain the credential itself. Write a name, such as Bearer {env:MY_MCP_TOKEN}, and enter the value afterwards in the row of the server',
  mcpEnabled: '"enabled" must be true or false, without quotation marks',
  mcpTimeout: '"timeout" must be a number of milliseconds above 0, without quotation marks, such as 60000',
  mcpEnvironment: '"environment" must be an object, such as { "KEY": "VALUE" }',
  mcpHeaders: '"headers" must be an object, such as { "Accept": "application/json" }',
  mcpOauth: '"oauth" must be false or an object with the OAuth settings',
  mcpBusy: 'Tasks are running or waiting for you. Change the credentials when they have ended',
  mcpInputsNotRead: 'The credentials of this server could not be read. Check its configuration',
  mcpInputsNotSaved:
    'The credentials could not be saved. Fill in every field, and check the configuration of the server',
  mcpInputsNotCleared: 'The credentials could not be removed. Please try again',
  mcpInputsNotApplied: 'The credentials have not been applied yet. Try again when no task is running',
  mcpInputsNeedServer: 'The credentials are saved. Open a project, then apply them',
};

import type { AccountActions, AccountMessages } from './account.ts';
import type { ActivityMessages } from './activity.ts';
import type { AgentTeamActions } from './agent-team.ts';
import type { AppDataActions } from './app-data.ts';
import type { BoardActions, BoardMessages } from './board.ts';
import type { BrantleActions } from './brantle.ts';
import type { BrowserActions } from './browser.ts';
import type { CloudChatActions, CloudChatMessages } from './cloud-chat.ts';
import type { CronActions, CronMessages } from './cron.ts';
import type { DigitalEmployeeActions, DigitalEmployeeMessages } from './digital-employee.ts';
import type { FileOpsActions } from './file-ops.ts';
import type { HaldenActions, HaldenMessages } from './halden.ts';
import type { LocalFileActions } from './local-file.ts';
import type { LogActions } from './log.ts';
import type { McpActions } from './mcp.ts';
import type { SkillActions } from './skill.ts';
import type { UpdaterActions, UpdaterMessages } from './updater.ts';
import type { WindowActions, WindowMessages } from './window.ts';
import type { PlexaActions, WorkActions } from './work.ts';
import type { WorkTaskActions, WorkTaskMessages } from './work-task.ts';

/**
 * Every action that a page can ask of the host, by name. A domain declares its actions in a file of its own in this
 * folder and joins this list. Where a domain's actions share a prefix, the file bears its name: "cron.ts" holds those
 * that begin with "cron:".
 */
export interface HostActions
  extends WindowActions,
    LogActions,
    AccountActions,
    AgentTeamActions,
    AppDataActions,
    BoardActions,
    BrantleActions,
    BrowserActions,
    CloudChatActions,
    CronActions,
    DigitalEmployeeActions,
    FileOpsActions,
    LocalFileActions,
    McpActions,
    SkillActions,
    UpdaterActions,
    WorkActions,
    WorkTaskActions,
    PlexaActions,
    HaldenActions {}

/** Every message that the host sends to its pages, with its parameters. */
export interface PageMessages
  extends WindowMessages,
    AccountMessages,
    ActivityMessages,
    BoardMessages,
    CloudChatMessages,
    CronMessages,
    DigitalEmployeeMessages,
    UpdaterMessages,
    WorkTaskMessages,
    HaldenMessages {}

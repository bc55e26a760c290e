import type { AgentKind } from '../agentKinds'
import { forDevices, push, request } from './define'

/** Where a message would be sent. */
export interface CommandPlace {
  readonly agentKind: AgentKind
  /** Empty without a project. */
  readonly workingDir: string
  /** Missing for a session that is yet to be made. */
  readonly sessionId?: string
}

/** What a message can begin with after a slash. */
export interface SlashCommand {
  readonly name: string
  /** "desktop": the app does it itself. "agent": the agent knows what is meant. */
  readonly kind: 'desktop' | 'agent'
  readonly description?: string
  /** Whose it is. */
  readonly source: 'app' | 'builtin' | 'user' | 'project' | 'plugin' | 'server'
}

export type PlanWriteResult = { readonly success: true } | { readonly success: false; readonly error: string }

/** The commands behind "/", and plans kept as files. */
export const desktopCommandChannels = {
  maker: {
    /** Each name once: the command that counts. Those of the user and the project come first. */
    listSlashCommands: request<(place: CommandPlace) => readonly SlashCommand[]>(
      'maker:list-slash-commands',
      forDevices,
    ),
    /** A command of the app has nothing else to show for itself. */
    onCommandNotice: push<{ readonly sessionId: string; readonly text: string }>('maker:command-notice', {
      topics: ['session'],
    }),
    /** Writes a plan to a Markdown file, in the place of one that is there. */
    writePlanFile:
      request<(plan: { readonly planFilePath: string; readonly content: string }) => PlanWriteResult>(
        'maker:write-plan-file',
      ),
  },
}

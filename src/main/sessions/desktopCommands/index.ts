/*
 * Brings the commands of the app together with the skills of an agent, and decides for a typed
 * message which side handles it. The registry holds what the app can do, and list merges that with
 * the skills of the place, so the list that is shown and the choice made in find follow the same
 * order of precedence. find itself changes nothing; the function it returns stores the message
 * first, then runs the command and reports a failure in the conversation.
 */
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { type CommandPlace, desktopCommandChannels } from '@marnu/maker-shared/channels'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { isSameCommand, readTypedCommand } from '@marnu/maker-shared/slashCommands'
import type { AgentSkill } from '../../engine/types'
import { requireEnum, requireObject, requireString } from '../../foundation/arguments'
import { createLogger } from '../../foundation/logger'
import { DesktopCommandRegistry } from './commandRegistry'
import { keepCommand, tellFailure } from './commandRow'
import { conversationCommands } from './conversationCommands'
import { mergeCommands } from './mergeCommands'
import { writePlanFile } from './planFile'
import type { DesktopCommandsOptions } from './types'

export type { DesktopCommand, DesktopCommandsOptions } from './types'

export interface DesktopCommands {
  /** What the app itself does for this input; null when it is for the agent. */
  find(sessionId: string, input: QueuedAgentInput): Promise<(() => Promise<void>) | null>
  /**
   * Ends the serving of the two channels; find does not depend on it.
   */
  dispose(): void
}

/** The commands behind "/": of the app, the agent, the user and the project. */
export function createDesktopCommands(options: DesktopCommandsOptions): DesktopCommands {
  const { router, captureOwner, host, text, readCreateOptions, findSkillFiles } = options
  const log = options.logger ?? createLogger('desktop-commands')
  // A name given twice throws here, so a clash between subsystems shows when the app starts its
  // commands, not when one is called.
  const registry = new DesktopCommandRegistry()
  for (const command of [...conversationCommands({ ...options, logger: log }), ...options.commands]) {
    registry.register(command)
  }

  async function listSkills({ agentKind, workingDir, sessionId }: CommandPlace): Promise<readonly AgentSkill[]> {
    try {
      // One that doesn't run yet would be fetched and started for it.
      const isRunning = sessionId !== undefined && host.getSession(sessionId) !== undefined
      // A running agent that lists nothing is treated like one that does not run: the skill files
      // are looked up instead.
      const skills = isRunning ? await host.listAgentSkills(agentKind, { workingDir, sessionId }) : []
      return skills.length ? skills : await findSkillFiles(agentKind, workingDir)
    } catch (error) {
      // The app's own commands are there all the same, and the agent knows its own.
      log.warn('the commands of an agent were not listed', { agentKind, error })
      return []
    }
  }

  const list = async (place: CommandPlace) =>
    mergeCommands(await listSkills(place), registry.list(place), options.describeShipped, log)

  const stopServing = router.serve(desktopCommandChannels, {
    maker: {
      listSlashCommands: (_, place) => list(parsePlace(place)),
      writePlanFile: (_, plan) => writePlanFile(plan, log),
    },
  })

  return {
    async find(sessionId, input) {
      const called = readTypedCommand(input.text)
      // Text that is no command is settled without reading the session's options. A session
      // without options leaves the input to the agent as well.
      const session = called && (await readCreateOptions(sessionId))
      if (!session) return null
      const { agentKind, workingDir } = session
      const place = { agentKind, workingDir, sessionId }
      // Most names are settled here, before list has to ask the agent or look for skill files.
      if (!registry.has(called.name, place)) return null
      // The user's own command of this name goes first.
      const command = (await list(place)).find(({ name }) => isSameCommand(name, called.name))
      // With a skill 'Review' in the project, '/review it' finds that skill, of kind 'agent', and
      // is left to the agent.
      if (command?.kind !== 'desktop') return null
      const { clientId, files = [] } = input
      return async () => {
        // The queue of a run that crashed may bring it again.
        const owner = captureOwner()
        // Stands outside the try: if the message cannot be stored, the command does not run and
        // the caller gets the error.
        if (!(await keepCommand(owner, sessionId, input))) return
        try {
          // Thrown inside the try, so that the refusal appears below the message like any other
          // failure.
          if (input.sourceDevice && registry.isForDesk(command.name, place)) throw new Error(text('commands.forDesk'))
          await registry.execute(command.name, { ...place, clientId, files, args: called.args })
        } catch (error) {
          log.warn(`/${command.name} failed`, { sessionId, error })
          // The error ends here, so the caller sees a failed command as finished.
          await tellFailure(owner, sessionId, error)
        }
      }
    },
    dispose: stopServing,
  }
}

/**
 * Checks what comes over the channel. An empty workingDir is allowed, and a missing sessionId is
 * left out.
 */
function parsePlace(value: unknown): CommandPlace {
  const { agentKind, workingDir, sessionId } = requireObject(value, 'place')
  return {
    agentKind: requireEnum(agentKind, AGENT_KINDS, 'agentKind'),
    workingDir: requireString(workingDir, 'workingDir', { allowEmpty: true }),
    ...(sessionId !== undefined && { sessionId: requireString(sessionId, 'sessionId') }),
  }
}

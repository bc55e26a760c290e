/*
 * Serves the command list for a typed slash and recognises the app's own commands among messages.
 * The subsystem is loaded on demand, by a request on its channels or by the returned finder. To
 * offer skills it joins two sources: the customizations found on disk for a folder and the skills
 * that the agents part reports for it. The finder screens messages first, so ordinary text does
 * not cause a load.
 */
import path from 'node:path'
import { desktopCommandChannels } from '@marnu/maker-shared/channels'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { shippedSkillText } from '@marnu/maker-shared/shippedSkills'
import { readTypedCommand } from '@marnu/maker-shared/slashCommands'
import type { DesktopCommand } from '../sessions/desktopCommands'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** The commands behind "/". They load with the first slash. Answers what finds the app's own among the messages. */
export function connectDesktopCommands(
  core: Core,
  { captureOwner }: Data,
  { agents, records, coordinator, sessionHost }: Sessions,
  commands: readonly DesktopCommand[],
) {
  const { shell, router, texts } = core
  const desktopCommands = createOnDemand(core)('desktop commands', desktopCommandChannels, async () => {
    // Both modules are imported side by side, as neither needs the other to load.
    const [{ createDesktopCommands }, { listCustomizations }] = await Promise.all([
      import('../sessions/desktopCommands'),
      import('../agents/customizations'),
    ])
    const places = {
      workersDir: shell.paths.workers,
      environment: agents.userEnvironment,
    }
    return createDesktopCommands({
      router,
      captureOwner,
      text: texts.t,
      host: sessionHost,
      readCreateOptions: (sessionId) => records.inputRecords.readCreateOptions(sessionId),
      coordinator,
      questions: records.questions,
      whenStored: records.whenStored,
      // Gives name, source and, where there is one, a description. Pi is asked for without an
      // agent kind and for skills alone; any other agent gets its own skills and commands.
      async findSkillFiles(agentKind, workingDir) {
        const workingDirs = [workingDir]
        const { items } = await (agentKind === 'pi'
          ? // It gets the skills of all agents.
            listCustomizations({ workingDirs, kinds: ['skill'] }, places)
          : listCustomizations({ agentKind, workingDirs, kinds: ['skill', 'command'] }, places))
        const { skills, switchedOff } = await agents.findSkills(workingDir)
        // What is switched off is named by folder, while an item names its file. With
        // /p/skills/review switched off, the item /p/skills/review/SKILL.md is dropped, because
        // its directory is in that list. Of the scopes, project and repo both become 'project' and
        // the others 'user'.
        const found = items
          .filter(({ mdPath }) => !switchedOff.includes(path.dirname(mdPath)))
          .map(({ name, description, scope }) => ({
            name,
            source: scope === 'project' || scope === 'repo' ? ('project' as const) : ('user' as const),
            ...(description && { description }),
          }))
        // The reported skills come after those found on disk and count as the user's own, whatever
        // folder was asked for.
        return [...found, ...skills.map(({ name, description }) => ({ name, description, source: 'user' as const }))]
      },
      describeShipped(name) {
        // A name without a shipped text gives no key, and that empty answer is passed on instead
        // of being translated.
        const key = shippedSkillText(name)
        return key && texts.t(key)
      },
      commands,
    })
  })
  // The check of the typed text stands before the await on purpose: when it finds no command, its
  // answer is returned and desktopCommands() is not called.
  return async (sessionId: string, input: QueuedAgentInput) =>
    readTypedCommand(input.text) && (await desktopCommands()).find(sessionId, input)
}

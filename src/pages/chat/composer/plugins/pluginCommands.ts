import type { SlashCommand } from '@marnu/maker-shared/channels'
import type { GhostComposerEntry } from '@marnu/maker-shared/ghosts/views'
import { isSameCommand, readSlashCommand } from '@marnu/maker-shared/slashCommands'
import type { AgentInputReference } from '@marnu/maker-shared/userContent'
import { hostBridge } from '../../../host'

export interface ComposerCommand extends SlashCommand {
  /** It calls this one. */
  readonly plugin?: Pick<GhostComposerEntry, 'key' | 'iconDataUrl'> & { readonly name: string }
}

/** Adds those of plug-ins. A name that means something else already gets the plug-in's id before it. */
export function withPluginCommands(
  commands: readonly SlashCommand[],
  plugins: readonly GhostComposerEntry[],
): readonly ComposerCommand[] {
  const all: ComposerCommand[] = [...commands]
  for (const { key, iconDataUrl, manifest } of plugins) {
    const { id, name, command, description } = manifest
    const free = [command, `${id}:${command}`].find((word) => word && !all.some((one) => isSameCommand(one.name, word)))
    if (!command || !free) continue
    all.push({
      ...{ name: free, kind: 'agent', source: 'plugin', description: description ?? name },
      plugin: { key, name, ...(iconDataUrl && { iconDataUrl }) },
    })
  }
  return all
}

interface Referring {
  readonly text: string
  readonly agentReferences?: readonly AgentInputReference[]
}

/**
 * A message that begins with the command of a plug-in names it: the agent reads which one is meant, and no agent takes the
 * word for a command of its own. Undefined for another message.
 */
export function callPlugin(
  { text, agentReferences = [] }: Referring,
  commands: readonly ComposerCommand[],
): Required<Pick<Referring, 'agentReferences'>> | undefined {
  const called = readSlashCommand(text)
  const plugin = called && commands.find(({ name }) => isSameCommand(name, called.name))?.plugin
  if (!plugin) return undefined
  const range = { start: 0, end: called.name.length + 1 }
  return {
    agentReferences: [{ kind: 'plugin', ghostKey: plugin.key, name: plugin.name, ...range }, ...agentReferences],
  }
}

/** What is used stands first where plug-ins are offered. */
export function noteCalledPlugins({ agentReferences = [] }: Pick<Referring, 'agentReferences'>): void {
  for (const reference of agentReferences) {
    // Without it the order is an older one.
    if (reference.kind === 'plugin') hostBridge.ghosts.markUsed(reference.ghostKey).catch(() => undefined)
  }
}

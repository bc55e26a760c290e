import type { SlashCommand } from '@marnu/maker-shared/channels'
import { isSameCommand } from '@marnu/maker-shared/slashCommands'
import type { AgentSkill } from '../../engine/types'
import type { Logger } from '../../foundation/types'
import type { ListedCommand } from './types'

/**
 * Each name once, for the command that counts: what the user and the project have made themselves, then what the app does
 * the same way with every agent, then the skills that come with it, then what the agent brings along.
 */
export function mergeCommands(
  skills: readonly AgentSkill[],
  ownCommands: readonly ListedCommand[],
  describeShipped: (name: string) => string | undefined,
  log: Pick<Logger, 'debug'>,
): readonly SlashCommand[] {
  const ofAgent = skills.map(({ name, description, source }): SlashCommand => {
    // To an agent, they are skills of the user.
    const shipped = source === 'user' ? describeShipped(name) : undefined
    const said = shipped ?? description
    return { name, kind: 'agent', source: shipped === undefined ? source : 'app', ...(said && { description: said }) }
  })
  const tiers = [
    ofAgent.filter(({ source }) => source !== 'builtin' && source !== 'app'),
    ownCommands.map((command): SlashCommand => ({ ...command, source: 'app' })),
    ofAgent.filter(({ source }) => source === 'app'),
    ofAgent.filter(({ source }) => source === 'builtin'),
  ]
  const merged: SlashCommand[] = []
  for (const command of tiers.flatMap((tier) => tier.toSorted((a, b) => a.name.localeCompare(b.name)))) {
    const { name, kind } = command
    if (merged.some((other) => isSameCommand(other.name, name))) {
      log.debug(`Slash command "/${name}" already provided by higher-priority tier; skipping ${kind}.`)
    } else merged.push(command)
  }
  return merged
}

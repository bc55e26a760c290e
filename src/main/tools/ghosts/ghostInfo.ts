import type { GhostTool } from '@marnu/maker-shared/ghosts/manifest'
import { visibleText } from '@marnu/maker-shared/visibleText'
import type { InstalledGhost } from '../../ghosts/types'
import { MAX_SCHEMA_CHARS } from './limits'

/** Whether it has something for agents. The others only show things to the user. */
export const isForAgents = ({ manifest: { tools, manual, skill, command } }: Pick<InstalledGhost, 'manifest'>) =>
  Boolean(tools?.length || manual?.items.length || skill?.items.length || command)

/** A plug-in as agents read it. Nothing in its texts is for them alone: the user can see the same. */
export function toMarnuGhostInfo({ manifest, namespace }: InstalledGhost, setup: unknown) {
  const { id, name, command, description, manual, tools = [] } = manifest
  return {
    id,
    namespace,
    name: visibleText(name),
    ...(command && { command }),
    ...(description && { recall: visibleText(description) }),
    ...(manual && {
      manual: manual.items.map((item) => ({
        name: visibleText(item.name),
        description: visibleText(item.description),
      })),
    }),
    ...(setup !== undefined && { setup }),
    tools: tools.map(describeTool),
  }
}

function describeTool({ name, description, parameters }: GhostTool) {
  const isShort = parameters && JSON.stringify(parameters).length <= MAX_SCHEMA_CHARS
  return { name, description: visibleText(description), ...(isShort && { parameters }) }
}

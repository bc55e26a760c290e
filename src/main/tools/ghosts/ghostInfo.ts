import type { GhostManifest, GhostTool } from '@marnu/maker-shared/ghosts/manifest'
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

/** For a call of a tool that the plug-in doesn't declare. */
export function toolNotFoundMessage(ghostId: string, tool: string, declared: GhostManifest['tools'] = []): string {
  if (declared.some(({ name }) => name === 'call_tool')) {
    return `插件 ${ghostId} 没有名为 ${tool} 的顶层工具——它采用二级分派:具体操作经 call_tool 下发,正确形态 ghost_call({ghost_id:"${ghostId}",tool:"call_tool",args:{name:"${tool}",args:{...}}});操作名与参数先调 list_tools 查询。不要据此判定插件缺少该能力。`
  }
  const names = declared.map(({ name }) => name).join(', ') || '(未声明任何工具)'
  return `插件 ${ghostId} 没有工具 ${tool};可用工具: ${names}`
}

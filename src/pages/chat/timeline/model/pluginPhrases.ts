/*
 * Words the calls by which agents list, read, use and build plug-ins. The tool name picks a pair
 * of texts, the input supplies the plug-in's name, and a `ghost_call` also names the operation
 * that it asks for.
 */
import { operationOf } from '@marnu/maker-shared/ghosts/operation'
import { baseName } from '@marnu/maker-shared/paths'
import { type JsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import type { TextKey } from '@marnu/maker-shared/texts'
import { pluginNameOf } from '../../../stores/pluginPlaces'
import type { Translate } from '../../../texts'
import { readable } from './readable'

/** What agents do with plug-ins: the text once it is done, and while it is done. */
const TEXTS: Readonly<Record<string, readonly [done: TextKey, doing: TextKey]>> = {
  ghost_list: ['chat.work.pluginsListed', 'chat.work.pluginsListing'],
  ghost_manual: ['chat.work.pluginRead', 'chat.work.pluginReading'],
  ghost_call: ['chat.work.pluginAsked', 'chat.work.pluginAsking'],
  connect_account: ['chat.work.pluginLogin', 'chat.work.pluginLogin'],
  ghost_forge_guide: ['chat.work.pluginGuide', 'chat.work.pluginGuideReading'],
  ghost_forge_scaffold: ['chat.work.pluginBegun', 'chat.work.pluginBeginning'],
  ghost_forge_pack: ['chat.work.pluginPacked', 'chat.work.pluginPacking'],
  ghost_forge_install: ['chat.work.pluginInstalled', 'chat.work.pluginInstalling'],
}

interface PluginPhrases {
  readonly done: string
  readonly doing: string
  /** Without saying that it was done. */
  readonly title: string
}

/** Undefined for every other tool. */
export function describePluginTool(tool: string, input: JsonRecord, t: Translate): PluginPhrases | undefined {
  // The tool name comes from a call, so only own keys count; `toString` must not find an inherited
  // function.
  const texts = Object.hasOwn(TEXTS, tool) ? TEXTS[tool] : undefined
  if (!texts) return undefined
  const reference = textOf(input.ghost_id) ?? textOf(input.id)
  // A reference to a plug-in wins over a plain `name`, and the last part of `dir` comes last. The
  // name is empty when the input has none of them.
  const name = reference ? pluginNameOf(reference) : (textOf(input.name) ?? baseName(textOf(input.dir) ?? ''))
  const target = tool === 'ghost_call' ? readable(operationOf(textOf(input.tool) ?? '', recordOf(input.args))) : ''
  const [done, doing] = texts.map((text) => t(text, { name, ...(target && { target }) })) as [string, string]
  // Empty parts drop out: "Notes" and "create issue" give "Notes: create issue", and without a
  // name the general title for plug-ins takes its place.
  return { done, doing, title: [name || t('plugins.title'), target].filter(Boolean).join(': ') }
}

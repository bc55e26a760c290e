import fs from 'node:fs/promises'
import path from 'node:path'
import type { TextKey } from '@marnu/maker-shared/texts'
import { readFrontMatter, textBelowHead } from '../foundation/frontMatter'
import type { HostText } from '../foundation/types'

/** Something that the app can explain about itself. */
export interface HelpTopic {
  /** The name of its file. */
  readonly id: string
  readonly title: string
  readonly summary: string
  readonly text: string
}

/**
 * The texts that come with the app, in the order of their names. They name buttons and pages by the keys of their texts, so
 * that an answer calls them as the user sees them.
 */
export async function readHelpTopics(folder: string, text: HostText): Promise<readonly HelpTopic[]> {
  const names = (await fs.readdir(folder)).filter((name) => name.endsWith('.md')).sort()
  return Promise.all(
    names.map(async (name) => {
      const content = await fs.readFile(path.join(folder, name), 'utf8')
      const { title, summary } = readFrontMatter(content)
      const body = textBelowHead(content).trim()
      const named = body.replace(/\{\{([\w.-]+)\}\}/g, (_, key: string) => text(key as TextKey))
      return { id: name.slice(0, -3), title: String(title), summary: String(summary), text: named }
    }),
  )
}

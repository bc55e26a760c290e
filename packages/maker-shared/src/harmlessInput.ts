import { parseBlobUrl } from './mediaAddress'
import { baseName } from './paths'
import { encodePersistedUserContent, readPersistedUserContent } from './persistedUserContent'
import { textOf } from './records'

/**
 * What somebody reads who is not the one who wrote it. Taken back and sent again, a message brings along what it names: no
 * file, session or command of a computer.
 */
export function harmlessInput(content: string): string {
  const said = readPersistedUserContent(content)
  if (!said) return content
  return encodePersistedUserContent({
    ...said,
    images: said.images.filter(({ url }) => parseBlobUrl(url)),
    files: said.files.map(({ path, name, mimeType }) => {
      const shown = baseName(textOf(name) ?? path)
      return { path: shown, name: shown, ...(textOf(mimeType) && { mimeType }) }
    }),
    slashCommandRanges: [],
    sessionReferences: [],
    agentReferences: [],
  })
}

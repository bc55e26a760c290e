/*
 * Answers the messages of a page in which the user picks files or folders. The handler made for a
 * request checks each message against a schema and acts on its type; a failure while acting goes
 * back to the page as { error }. A choice goes through choose, which either calls settle with the
 * paths or answers without settling, so that the page can go on asking.
 */
import { stat } from 'node:fs/promises'
import path from 'node:path'
import * as z from 'zod'
import { childPath, createFolder, type FileRequest, listFolder } from './dialogFiles'

const pageRequest = z.discriminatedUnion('type', [
  z.object({ type: z.literal('list'), folder: z.string(), hidden: z.boolean(), filter: z.number() }),
  z.object({ type: z.literal('create'), folder: z.string(), name: z.string() }),
  z.object({ type: z.literal('choose'), folder: z.string(), names: z.array(z.string()).min(1), replace: z.boolean() }),
  z.object({ type: z.literal('cancel') }),
])

/** The host's side of the file page: lists folders, and settles once with the paths or null. */
export function fileDialogHost(request: FileRequest, settle: (files: readonly string[] | null) => void) {
  return async (message: unknown): Promise<unknown> => {
    // Stands outside the try: a message of the wrong shape rejects, while a failing disk gives an
    // answer.
    const asked = pageRequest.parse(message)
    try {
      switch (asked.type) {
        case 'cancel':
          settle(null)
          return {}
        case 'create':
          return { folder: await createFolder(asked.folder, asked.name) }
        case 'list':
          return await listFolder(path.resolve(request.folder, asked.folder), {
            extensions: request.filters[asked.filter]?.extensions,
            foldersOnly: request.kind === 'directory',
            hidden: asked.hidden,
          })
        case 'choose':
          return await choose(request, asked, settle)
      }
    } catch (error) {
      return { error: error instanceof Error ? error.message : String(error) }
    }
  }
}

async function choose(
  { kind, multiple }: FileRequest,
  { folder, names, replace }: { folder: string; names: readonly string[]; replace: boolean },
  settle: (files: readonly string[]) => void,
): Promise<unknown> {
  const files: string[] = []
  for (const name of multiple ? names : names.slice(0, 1)) {
    // An empty name in a request for a directory means the folder itself.
    const file = name || kind !== 'directory' ? childPath(folder, name) : folder
    if (!file) return {}
    const found = await stat(file).catch(() => null)
    // A new name for saving passes with found still null; a file to open has to exist.
    if (kind === 'directory' ? !found?.isDirectory() : kind === 'file' && !found) return { error: file }
    if (kind !== 'directory' && found?.isDirectory()) return { enter: file }
    if (kind === 'save' && found && !replace) return { exists: true }
    files.push(file)
  }
  // Reached once every name has passed, so settle never gets part of a choice.
  settle(files)
  return {}
}

import path from 'node:path'
import type { FolderProgram } from '@marnu/maker-shared/interactions'
import { isHuskyWrapper, isOrdinaryHook } from './ordinaryGitPrograms'

export interface GitHook {
  readonly name: string
  readonly file: string
  readonly text: string
}

export interface HookReader {
  names(folder: string): readonly string[]
  /** Nothing for what isn't there. */
  text(file: string): string | undefined
  /** Git runs no others. */
  isProgram(file: string): boolean
}

/** What hooks bring in that husky has written. */
const SHARED = ['h', '_/husky.sh']
export const SHARED_HOOK = 'husky'

/** The hooks in the folder that git takes them from, but for those of common tools that do the same everywhere. */
export function findGitHooks(reader: HookReader, folder: string): readonly GitHook[] {
  const read = (name: string, file: string) => {
    const text = reader.text(file)
    return text === undefined ? [] : [{ name, file, text }]
  }
  const own = reader
    .names(folder)
    .filter((name) => !name.includes('.') && !SHARED.includes(name) && reader.isProgram(path.join(folder, name)))
    .flatMap((name) => read(name, path.join(folder, name)))
    .filter(({ text }) => !isOrdinaryHook(text))
  if (!own.length) return []
  return [
    // The wrapper only starts the user's hook, which lies beside its folder.
    ...own.flatMap((hook) => (isHuskyWrapper(hook.text) ? read(hook.name, path.join(folder, '..', hook.name)) : hook)),
    ...SHARED.flatMap((name) => read(SHARED_HOOK, path.join(folder, name))),
  ]
}

/** As users are asked about it. Another content is another program. */
export const hookProgram = ({ name, text }: GitHook, source: string): FolderProgram => ({
  kind: 'hook',
  name: `git ${name}`,
  command: text,
  source,
})

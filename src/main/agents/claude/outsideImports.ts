import fs from 'node:fs'
import path from 'node:path'
import { findRepository, isWithin } from '@marnu/host-files/places'
import type { FolderReader } from '../shared/folderReader'
import { findCanonicalGitRoot, foldersBelowHome } from '../shared/folderRoots'
import { findStrangeText } from '../shared/strangeTexts'

const MAX_DEPTH = 5

/** A text that the model would be told though nobody expects it in the instructions of the folder. */
export interface StrangeImport {
  /** The file that brings it in, or that leads there itself. */
  readonly file: string
  readonly target: string
  /** By this path Claude Code reads it. */
  readonly readAs: string
}

/** What the instructions of a folder read in from outside of it, or from where keys and passwords are kept. */
export function strangeImports(
  reader: FolderReader,
  folder: string,
  home: string,
  /** In which the instructions lie. Missing: all that hold for the folder from the beginning. */
  places?: readonly string[],
): readonly StrangeImport[] {
  const root = findCanonicalGitRoot(folder) ?? folder
  const checkout = findRepository(folder) ?? folder
  const ownFolders = [checkout, root]
  // Claude Code reads what a work tree shares with the main one from the work tree.
  const isInFolder = (file: string) => isWithin(folder, file) || (checkout !== root && isWithin(root, file))
  const found = new Map<string, StrangeImport>()
  const seen = new Set<string>()

  function follow(file: string, from: string, depth: number): void {
    if (seen.has(file) || depth > MAX_DEPTH || !fs.existsSync(file)) return
    seen.add(file)
    const target = findStrangeText(file, ownFolders) ?? (isInFolder(file) || file === from ? undefined : file)
    if (target) return void found.set(file, { file: from, target, readAs: file })
    for (const imported of importsOf(reader.text(file) ?? '', path.dirname(file), home))
      follow(imported, file, depth + 1)
  }
  for (const at of places ?? foldersBelowHome(folder, home).filter((one) => isWithin(root, one))) {
    const rules = reader.files(path.join(at, '.claude/rules'), { takes: (name) => name.endsWith('.md') })
    // The last is read where there is no other.
    const names = ['CLAUDE.md', 'CLAUDE.local.md', '.claude/CLAUDE.md', 'AGENTS.md']
    for (const file of [...names.map((name) => path.join(at, name)), ...rules]) follow(file, file, 0)
  }
  return [...found.values()]
}

const CODE = /^(```|~~~)[\s\S]*?^\1/gm

function importsOf(text: string, folder: string, home: string): string[] {
  const prose = text.replace(CODE, '').replace(/`[^`\n]*`/g, '')
  return [...prose.matchAll(/(?:^|\s)@((?:\\ |[^\s\\])+)/g)].map(([, written = '']) => {
    const name = written.replaceAll('\\ ', ' ')
    return name.startsWith('~/') ? path.join(home, name.slice(2)) : path.resolve(folder, name)
  })
}

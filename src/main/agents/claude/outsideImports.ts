import fs from 'node:fs'
import path from 'node:path'
import { findCanonicalGitRoot, foldersBelowHome } from '../shared/folderRoots'
import { readRegularFile } from '../shared/readRegularFile'

const MAX_DEPTH = 5

/** What the instructions of a folder read in from outside of it, with the file that says so. */
export function outsideImports(
  folder: string,
  home: string,
): readonly { readonly file: string; readonly target: string }[] {
  const root = findCanonicalGitRoot(folder) ?? folder
  const found = new Map<string, string>()
  const seen = new Set<string>()

  function follow(file: string, depth: number): void {
    if (seen.has(file) || depth > MAX_DEPTH) return
    seen.add(file)
    for (const target of importsOf(file, home)) {
      if (!fs.existsSync(target)) continue
      if (isWithin(folder, target)) follow(target, depth + 1)
      else found.set(target, found.get(target) ?? file)
    }
  }
  for (const at of foldersBelowHome(folder, home).filter((one) => isWithin(root, one))) {
    for (const name of ['CLAUDE.md', 'CLAUDE.local.md', '.claude/CLAUDE.md']) follow(path.join(at, name), 0)
    for (const rule of listRules(path.join(at, '.claude/rules'))) follow(rule, 0)
  }
  return [...found].map(([target, file]) => ({ file, target }))
}

function importsOf(file: string, home: string): string[] {
  let text: string
  try {
    text = readRegularFile(file)
  } catch {
    return [] // Most folders have only one of these files, or none.
  }
  const prose = text.replace(/^(```|~~~)[\s\S]*?^\1/gm, '').replace(/`[^`\n]*`/g, '')
  return [...prose.matchAll(/(?:^|\s)@((?:\\ |[^\s\\])+)/g)].map(([, written = '']) => {
    const name = written.replaceAll('\\ ', ' ')
    return name.startsWith('~/') ? path.join(home, name.slice(2)) : path.resolve(path.dirname(file), name)
  })
}

function listRules(folder: string): string[] {
  try {
    const files = fs.readdirSync(folder, { recursive: true, encoding: 'utf8' })
    return files.filter((file) => file.endsWith('.md')).map((file) => path.join(folder, file))
  } catch {
    return [] // There is none.
  }
}

const isWithin = (folder: string, file: string) => `${file}${path.sep}`.startsWith(`${folder}${path.sep}`)

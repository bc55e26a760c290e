// Which room of the house may import which. An import against the table is an error of `npm run check`.
import fs from 'node:fs'
import path from 'node:path'
import { root } from './run.mjs'

const shared = ['packages/maker-shared', 'packages/model-providers']
const rooms = {
  'src/main': ['src/main', 'src/shell', 'packages'],
  'src/shell': ['src/shell', 'packages'],
  'src/bridge': ['src/bridge', ...shared],
  'src/workers': ['src/workers', 'src/main', 'packages'],
  'src/pages': ['src/pages', 'resources', ...shared],
  packages: ['packages', 'resources'],
}

/** Below the screens of the pages lies what they share; a screen sees of another one only its index. */
const layers = ['ui', 'common', 'stores', 'markdown']
function crossesScreens(file, target) {
  const room = (name) => name.match(/^src\/pages\/([^/]+)\//)?.[1]
  const from = room(file)
  const to = room(target)
  if (!from || !to || from === to) return false
  if (from === 'ui') return true
  if (layers.includes(from)) return !layers.includes(to)
  const isOpen = /\/(index|views)$/.test(target) || fs.existsSync(path.join(root, target, 'index.ts'))
  return !layers.includes(to) && to !== 'styles' && !isOpen
}

const importPattern =
  /(?:^|\n)\s*(?:import|export)\s[^'"\n]*?(?:\n[^'"]*?)?from\s*['"]([^'"]+)['"]|import\(\s*['"]([^'"]+)['"]\s*\)/g

/** The imports of these files that cross a border they may not cross, as "file: import" lines. */
export function findForbiddenImports(files) {
  const found = []
  for (const file of files.filter(
    (name) => /\.[mc]?tsx?$/.test(name) && !/\.test(ing)?\.tsx?$|\/testing\//.test(name),
  )) {
    const home = Object.keys(rooms).find((room) => file.startsWith(`${room}/`))
    if (!home) continue
    const text = fs.readFileSync(path.join(root, file), 'utf8')
    for (const match of text.matchAll(importPattern)) {
      const wanted = match[1] ?? match[2]
      const target = wanted.startsWith('.')
        ? path.relative(root, path.resolve(root, path.dirname(file), wanted))
        : wanted.replace(/^@marnu\//, 'packages/')
      if (!/^(src|packages|resources)\//.test(target)) continue
      // Of the foundation and the tools each folder is a subsystem of its own; the files at their top are open to all.
      const subsystem = /^src\/main\/((?:foundation|tools)\/[^/]+|(?!(?:foundation|tools)\/)[^/]+)\//
      const [, from] = file.match(subsystem) ?? []
      const [, to] = target.match(subsystem) ?? []
      // What connects the subsystems sees all of them.
      const deep =
        from &&
        to &&
        from !== to &&
        from !== 'compose' &&
        !/^src\/main\/((foundation|tools)\/)?[^/]+\/(index|types)$/.test(target)
      if (!rooms[home].some((allowed) => `${target}/`.startsWith(`${allowed}/`)))
        found.push(`${file}: may not import ${wanted}`)
      else if (crossesScreens(file, target)) found.push(`${file}: below its room or inside another one: ${wanted}`)
      else if (deep) found.push(`${file}: import only the index of another subsystem, not ${wanted}`)
    }
  }
  return found
}

/** Files that some computers can't tell apart: their names differ only in capitals. */
export function findLookalikes(files) {
  const sources = files.filter((name) => /\.tsx?$/.test(name)).map((name) => name.replace(/\.tsx?$/, ''))
  const first = new Map(sources.toReversed().map((name) => [name.toLowerCase(), name]))
  return sources.filter((name) => first.get(name.toLowerCase()) !== name)
}

import path from 'node:path'

/** Imports stand at the head of a script. */
const MAX_CHARS = 1024 * 1024
const MAX_NAMES = 200

export const SCRIPT = /\.(?:[cm]?[jt]sx?|py|rb|p[lm]|php|(?:ba|z)?sh|ps1|psm1|cmd|bat)$/i
const JAVASCRIPT = /\.[cm]?jsx?$/i
/** An import can name none of them, or that of the built file. */
const SCRIPT_ENDINGS = ['.js', '.mjs', '.cjs', '.jsx', '.ts', '.mts', '.cts', '.tsx']

/** Where in its project the files may lie that a script imports, loads or starts. What packages bring is left out. */
export function importsOf(file: string, text: string, project: string): readonly string[] {
  const head = text.slice(0, MAX_CHARS)
  const folder = path.dirname(file)
  const names = new Set<string>()
  for (const [word] of head.matchAll(/[^\s"'`()<>{}[\],;=|&$]+/g)) {
    if (/^\.\.?(?:\/|$)/.test(word) || SCRIPT.test(word)) names.add(word)
    if (names.size === MAX_NAMES) break
  }
  const found = [...names].flatMap((name) => {
    // Of "$(dirname "$0")/lib.sh" only the end is left, which lies beside the script.
    const places = [path.join(folder, name), ...(name.startsWith('.') ? [] : [path.join(project, name)])]
    return SCRIPT.test(name) && !JAVASCRIPT.test(name) ? places : places.flatMap(withEndings)
  })
  if (/\.rb$/i.test(file)) {
    const required = head.matchAll(/\brequire_relative[ (]["']([^"'\n]{1,300})["']/g)
    found.push(...[...required].slice(0, MAX_NAMES).map(([, name]) => path.join(folder, `${name}.rb`)))
  }
  return /\.py$/i.test(file) ? [...found, ...pythonModules(head, folder, project)] : found
}

function withEndings(place: string): readonly string[] {
  const stem = place.replace(JAVASCRIPT, '')
  return SCRIPT_ENDINGS.flatMap((ending) => [`${stem}${ending}`, ...(stem === place ? [`${stem}/index${ending}`] : [])])
}

/** Python looks beside the script that was started, which can lie in a folder above. */
function pythonModules(text: string, start: string, project: string): readonly string[] {
  const modules = new Set<string>()
  // Names in brackets can stand on lines of their own.
  const lines = text.replace(/#.*/g, '').replace(/\([^()]*\)/g, (names) => names.replaceAll('\n', ' '))
  for (const line of lines.split('\n')) {
    const [, from = '', names = ''] = /^\s*(?:from\s+([.\w]+)\s+)?import\s([^#;]{1,1000})/.exec(line) ?? []
    const base = from.replace(/^\.+/, '')
    for (const name of [base, ...(names.match(/[.\w]+/g) ?? []).map((name) => (base ? `${base}.${name}` : name))]) {
      if (name) modules.add(name.replaceAll('.', '/'))
    }
    if (modules.size > MAX_NAMES) break
  }
  const folders = [start]
  for (let folder = start; folder !== project && path.dirname(folder) !== folder; folders.push(folder)) {
    folder = path.dirname(folder)
  }
  return folders.flatMap((folder) =>
    [...modules].flatMap((name) => [`${name}.py`, `${name}/__init__.py`].map((place) => path.join(folder, place))),
  )
}

// npm run check [folder …]: types, lint, import borders and unit tests of these folders, or of what changed.
import fs from 'node:fs'
import path from 'node:path'
import { findForbiddenImports, findLookalikes } from './lib/boundaries.mjs'
import { installPatternCheck } from './lib/prepare.mjs'
import { root, run, tool } from './lib/run.mjs'
import { findSlowPatterns } from './slowPatterns/find.mjs'

/**
 * Names are read from where the command was called and turned into paths from the root. The root
 * itself becomes an empty text, which asks for everything.
 */
const asked = process.argv.slice(2).map((name) => path.relative(root, path.resolve(name)).replace(/\/$/, ''))
const all = asked.includes('')
const folders = all ? [] : asked
const started = Date.now()

const { output: tracked } = await run('git', ['ls-files', '--cached', '--others', '--exclude-standard'])
/**
 * Each line has two status letters and a space before the name, hence the 3. Of a rename, "R  a.ts
 * -> b.ts", only "b.ts" counts. New files are listed one by one instead of as their folder.
 */
const { output: changed } = await run('git', ['status', '--porcelain', '--untracked-files=all'])
const changedFiles = changed.split('\n').map((line) => line.slice(3).split(' -> ').at(-1))
/**
 * Git still lists tracked files that were deleted in the working tree, and reading those would
 * fail.
 */
const everyFile = tracked.split('\n').filter((name) => name && fs.existsSync(path.join(root, name)))
/**
 * The slash keeps "src/main" from taking in "src/mainline". Without folders only the changed files
 * count.
 */
const within = (name) =>
  all || (folders.length ? folders.some((f) => name === f || name.startsWith(`${f}/`)) : changedFiles.includes(name))
const files = everyFile.filter(within)

const DECLARATIONS = /^(packages\/maker-shared\/src\/channels|e2e|bench)\//
/**
 * The checks add to this instead of stopping, so that one run tells of all faults.
 */
const failures = []

async function types() {
  // The compiler looks at whole projects, also when folders are given; the choice is made
  // afterwards from its output.
  const projects = ['tsconfig.host.json', 'tsconfig.pages.json', 'tsconfig.shared.json', 'tsconfig.e2e.json']
  const results = await Promise.all(projects.map((project) => run(tool('tsc'), ['-p', project, '--pretty', 'false'])))
  const lines = results.flatMap((result) => blocks(result.output))
  // With folders given, faults elsewhere belong to whoever works there.
  const own = folders.length ? lines.filter((block) => within(block.split('(')[0])) : lines
  // A file can belong to several projects and then brings the same fault more than once.
  const distinct = [...new Set(own)]
  if (distinct.length) failures.push(`Types:\n${distinct.join('\n')}`)
  else if (!lines.length && results.some((r) => r.code !== 0)) failures.push(results.map((r) => r.output).join('\n'))
}

/** Each fault with its indented explanation. */
function blocks(output) {
  // A new block begins only at a line that isn't indented. It starts like "src/a.ts(3,5): error
  // TS…", so the text before the first bracket is the file.
  return output
    .split(/\n(?=\S)/)
    .filter((block) => /error TS/.test(block))
    .map((block) => block.trimEnd())
}

async function lint() {
  const targets = files.filter((name) => /\.(ts|tsx|mjs|js|json|css)$/.test(name) && name !== 'package-lock.json')
  if (!targets.length) return
  // On a developer's computer Biome also repairs the files; in CI it only reports.
  const fix = process.env.CI ? [] : ['--write']
  const result = await run(tool('biome'), [
    'check',
    ...fix,
    '--no-errors-on-unmatched',
    '--max-diagnostics=40',
    ...targets,
  ])
  if (result.code !== 0) failures.push(`Lint:\n${result.output}`)
  const forbidden = findForbiddenImports(files)
  if (forbidden.length) failures.push(`Imports:\n${forbidden.join('\n')}`)
  const lookalikes = findLookalikes(files)
  if (lookalikes.length) failures.push(`Names that differ only in capitals:\n${lookalikes.join('\n')}`)
}

/** Of the files that changed: a look at all of them takes minutes. */
async function slowPatterns() {
  const sources = files.filter(
    (name) =>
      changedFiles.includes(name) && /^(src|packages)\/.*\.tsx?$/.test(name) && !/\.test(ing)?\.tsx?$/.test(name),
  )
  if (!sources.length) return
  // Installed only here, when there is something to look at.
  await installPatternCheck()
  const found = findSlowPatterns(sources)
  if (!found.length) return
  failures.push(
    `Regular expressions whose time grows faster than their text (rewrite them, cut the text before, or write above them "// Short text: …" and why it always is):\n${found.join('\n')}`,
  )
}

async function unitTests() {
  const tests = files.filter((name) => /\.test\.tsx?$/.test(name))
  // Nearly every test hangs on how pages and host talk, and a change there is a matter of types.
  const sources = files.filter((name) => /\.tsx?$/.test(name) && !DECLARATIONS.test(name))
  if (!tests.length && !sources.length) return
  // With folders, or for everything, the tests found there run. Otherwise Vitest looks for the
  // tests that import the changed sources.
  const args = folders.length || all ? ['run', ...tests] : ['related', '--run', ...sources]
  // "run" without names would start every test, though only these folders were asked for.
  if (folders.length && !tests.length) return
  const result = await run(tool('vitest'), [...args, '--passWithNoTests', '--reporter=dot'])
  if (result.code !== 0) failures.push(`Unit tests:\n${result.output}`)
  else
    process.stdout.write(
      `${result.output
        .split('\n')
        .filter((line) => /Tests|Test Files/.test(line))
        .join('\n')}\n`,
    )
}

// Lint goes first and alone, because it may rewrite files that the later checks read.
await lint()
await slowPatterns()
await Promise.all([types(), process.env.MARNU_CHECK_WITHOUT_TESTS ? undefined : unitTests()])
const seconds = Math.round((Date.now() - started) / 1000)
if (failures.length) {
  process.stdout.write(`${failures.join('\n\n')}\n\ncheck failed after ${seconds} s\n`)
  process.exit(1)
}
process.stdout.write(`check passed in ${seconds} s (${files.length} files)\n`)

/*
 * Runs the language tools the way an agent would, against a real language server and real git in a
 * fresh folder for each test. The helper `call` goes through a linked MCP client and server, so
 * schemas and error results are covered too. Other tests go below that: to the pool with a made-up
 * server program, to the project check, and to the git filter with a counted runner.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { afterEach, beforeEach, expect, it, test } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import type { ToolResult } from '../framework'
import { filterGitIgnoredUris } from './ignoredFiles'
import { createLanguageTools, type LanguageTools } from './index'
import { LanguageServerPool } from './pool'
import { isTypeScriptProject } from './program'

let root: string
let tools: LanguageTools

function write(file: string, text: string): void {
  fs.mkdirSync(path.dirname(path.join(root, file)), { recursive: true })
  fs.writeFileSync(path.join(root, file), text)
}

beforeEach(() => {
  root = makeTestDir()
  tools = createLanguageTools(async (args, cwd, { input }) => ({ stdout: execFileSync('git', args, { cwd, input }) }))
})
// The language servers are closed before the folder they look at is removed.
afterEach(async () => {
  await tools.dispose()
  fs.rmSync(root, { recursive: true, force: true })
})

/**
 * Each call gets its own MCP server and client, but `tools` keeps its pool between calls, so later
 * calls can meet a language server that already has files open. An error result comes back as text
 * that begins with `failed: `.
 */
async function call(name: string, args: Readonly<Record<string, unknown>>): Promise<string> {
  const caller = { agentKind: 'pi', workingDir: root } as const
  const [offered] = await tools.serversFor(caller)
  const [here, there] = InMemoryTransport.createLinkedPair()
  const client = new Client({ name: 'agent', version: '1' })
  const server = await offered?.create(caller)
  await Promise.all([server?.connect(there), client.connect(here)])
  const { content, isError } = (await client.callTool({ name, arguments: { ...args } })) as ToolResult
  const text = content[0]?.type === 'text' ? content[0].text : ''
  return isError ? `failed: ${text}` : text
}

test('an agent learns what the code is as it stands now, and nothing of what git ignores', async () => {
  execFileSync('git', ['init', '-q', root])
  write('.gitignore', 'out/\n')
  // `out` is included on purpose: the language server knows `out/add.ts`, so only the git filter
  // can keep it out of the answers.
  write('tsconfig.json', '{ "include": ["src", "out"] }')
  write(
    'src/add.ts',
    'export function add(a: number, b: number) {\n  return a + b\n}\nexport class Box {\n  size = 1\n}\n',
  )
  write('out/add.ts', "import { add } from '../src/add'\nexport const added = add(1, 2)\n")

  // No file is named and none is open yet, so this also covers the search for a source file.
  // `added` would match the query as well, but is ignored. Column 17 follows the 16 characters of
  // `export function `.
  expect(await call('lsp_workspace_symbols', { query: 'add' })).toBe('add (Function) - src/add.ts:1:17')
  expect(await call('lsp_document_symbols', { file: 'src/add.ts' })).toBe(
    'add (Function) - Line 1\nBox (Class) - Line 4\n  size (Property) - Line 5',
  )
  const asked = { file: 'src/add.ts', line: 1, character: 17 }
  expect(await call('lsp_hover', asked)).toMatch(/^Hover info at 1:17:\n\n.*\n.*add\(a: number, b: number\): number/)
  // Only the declaration itself is left, because the use in `out/add.ts` is ignored.
  expect(await call('lsp_references', asked)).toBe('src/add.ts:1:17')

  // Both files are written behind the server's back: one is new, the other was open with its old
  // text. The next answers must follow the disk.
  write('src/use.ts', "import { add } from './add'\nadd(3, 4)\n")
  write('src/add.ts', 'export function add(a: string, b: string) {\n  return a + b\n}\n')
  expect(await call('lsp_references', asked)).toBe('src/add.ts:1:17\nsrc/use.ts:1:10\nsrc/use.ts:2:1')
  expect(await call('lsp_hover', { file: 'src/use.ts', line: 2, character: 1 })).toContain('add(a: string, b: string)')
  expect(await call('lsp_definition', { file: 'src/use.ts', line: 2, character: 1 })).toBe('src/add.ts:1:17')

  expect(await call('lsp_hover', { ...asked, line: 0 })).toMatch(/^failed/)
  expect(await call('lsp_hover', { ...asked, file: '../other.ts' })).toMatch(/^failed/)
}, 60_000)

test('the next call gets another server when one says what nobody understands', async () => {
  // A stand-alone script plays the server. Its first run leaves a `.ran` file, answers
  // `initialize` properly, and then replies with 5000 bytes without a head, which is above the
  // 4096 that the connection waits for. A later run finds the file and answers `null` to each
  // request.
  const program = path.join(root, 'server')
  const text = `#!${process.execPath}
    const fs = require('node:fs')
    const isFirst = !fs.existsSync(__filename + '.ran')
    fs.writeFileSync(__filename + '.ran', '')
    process.stdin.on('data', (chunk) => {
      for (const [, id, method] of String(chunk).matchAll(/"id":(\\d+),"method":"([^"]+)"/g)) {
        const answer = '{"id":' + id + ',"result":null}'
        const isSane = method === 'initialize' || !isFirst
        process.stdout.write(isSane ? 'Content-Length: ' + answer.length + '\\r\\n\\r\\n' + answer : 'x'.repeat(5000))
      }
    })`
  fs.writeFileSync(program, text, { mode: 0o755 })
  const pool = new LanguageServerPool(program)
  const look = () =>
    pool.use(root, (client) => client.hover({ uri: 'file:///a', line: 0, character: 0 }, AbortSignal.timeout(5000)))
  await expect(look()).rejects.toThrow('unexpected')
  // Same pool, same folder: the client that ended must not be used again.
  expect(await look()).toBeNull()
  await pool.dispose()
})

it.each<[text: string, expected: boolean]>([
  ['{ "peerDependencies": { "typescript": "*" } }', true],
  ['{ "workspaces": ["packages/*"] }', true],
  ['{ "dependencies": { "react": "*" } }', false],
  ['{ "workspaces": ', false],
])('by a package file with %s a folder counts as TypeScript: %s', async (text, expected) => {
  write('package.json', text)
  expect(await isTypeScriptProject(root)).toBe(expected)
})

test('a pipe in the place of the package file keeps no conversation from beginning', async () => {
  // Opening a pipe for reading waits until somebody writes. Here nobody does, so a plain read
  // would never come back.
  execFileSync('mkfifo', [path.join(root, 'package.json')])
  expect(await isTypeScriptProject(root)).toBe(false)
})

test('git is asked once, however much was found, and files of others change nothing about the answer', async () => {
  execFileSync('git', ['init', '-q', root])
  write('.gitignore', 'out/\n')
  let runs = 0
  const ask = (names: readonly string[]) =>
    filterGitIgnoredUris(root, names, async (args, cwd, { input }) => {
      runs++
      return { stdout: execFileSync('git', args, { cwd, input }) }
    })
  // The filter takes and returns file addresses, not paths.
  const inRepository = (name: string) => pathToFileURL(path.join(root, name)).href
  const built = Array.from({ length: 3000 }, (_, index) => inRepository(`out/${index}.ts`))
  // Besides the 3000 ignored files it gets one outside the repository, one without a place on the
  // disk, and one that git doesn't ignore; none of these three may appear.
  expect([...(await ask(['file:///usr/lib/lib.d.ts', 'bundled:///lib.d.ts', inRepository('a.ts'), ...built]))]).toEqual(
    built,
  )
  expect(runs).toBe(1)
})

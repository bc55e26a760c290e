import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { runArchiveOperation } from '../worktrees/archive/archiveOperations'
import { createCarriedFolders } from '.'

let home: string
beforeEach(() => {
  home = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-carried-')))
  vi.spyOn(os, 'homedir').mockReturnValue(home)
  onTestFinished(() => {
    vi.restoreAllMocks()
    fs.rmSync(home, { recursive: true, force: true, maxRetries: 5 })
  })
})

const git = (cwd: string, ...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@localhost', ...args], { cwd, encoding: 'utf8' })

function write(folder: string, files: Readonly<Record<string, string>>): void {
  for (const [name, text] of Object.entries(files)) {
    fs.mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
    fs.writeFileSync(path.join(folder, name), text)
  }
}

const filesIn = (folder: string) =>
  fs
    .readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => !entry.isDirectory())
    .map((entry) => path.relative(folder, path.join(entry.parentPath, entry.name)))
    .filter((name) => !name.startsWith('.git/') && name !== '.git')
    .sort()

const folders = createCarriedFolders({
  workersDir: '',
  runArchiveOperation,
  listProjects: async () => [],
  makeWorktree: () => Promise.reject(new Error('the other computer has no repository')),
})

/** To a computer that has nothing of it. */
async function carry(folder: string, { withPrivateFiles = false, isAlone = false } = {}): Promise<string> {
  const target = path.join(home, 'on its way')
  fs.mkdirSync(target)
  const found = await folders.find(folder, { isAlone })
  const signal = new AbortController().signal
  const carried = await found.pack({ target, known: null, withPrivateFiles, signal })
  const place = { sessionId: 's1', dialogue: null, repository: null, note: async () => {}, signal }
  return folders.unpack(JSON.parse(JSON.stringify(carried)), target, place)
}

function makeRepository(): string {
  const folder = path.join(home, 'project')
  write(folder, { '.gitignore': 'node_modules\n.env\n*.log\n', 'a.txt': 'a\n', 'b.txt': 'b\n', 'sub/c.txt': 'c\n' })
  git(folder, 'init', '-q', '-b', 'main')
  git(folder, 'add', '.')
  git(folder, 'commit', '-qm', 'first')
  return folder
}

test('a repository arrives as it stood: history, branch, what was staged, changed, removed and new', async () => {
  const project = makeRepository()
  git(project, 'remote', 'add', 'origin', 'https://ada:secret@example.com/p.git')
  git(project, 'switch', '-qc', 'riddle')
  write(project, {
    'a.txt': 'staged\n',
    'only-here.txt': 'new\n',
    'run.sh': 'true\n',
    '.env': 'K=1\n',
    'x.log': 'log\n',
  })
  write(project, { id_rsa: 'key', 'node_modules/.package-lock.json': '{}', '.marnu-worktrees/other/file': 'x' })
  git(project, 'add', 'a.txt')
  write(project, { 'a.txt': 'staged, then changed\n' })
  fs.rmSync(path.join(project, 'b.txt'))
  fs.chmodSync(path.join(project, 'run.sh'), 0o755)
  fs.symlinkSync('a.txt', path.join(project, 'link'))
  const seen = (folder: string) => [
    git(folder, 'status', '--porcelain', '--', ':!id_rsa', ':!.marnu-worktrees'),
    ...[git(folder, 'diff', '--cached'), git(folder, 'log', '--format=%H'), git(folder, 'branch', '--show-current')],
  ]
  const there = await carry(path.join(project, 'sub'))
  expect(there).toBe(path.join(home, 'project-2/sub'))
  const root = path.dirname(there)
  expect(seen(root)).toEqual(seen(project))
  expect(filesIn(root)).toEqual(['.gitignore', 'a.txt', 'link', 'only-here.txt', 'run.sh', 'sub/c.txt'])
  expect(fs.statSync(path.join(root, 'run.sh')).mode & 0o111).toBe(0o111)
  expect(git(root, 'remote', '-v')).toContain('\thttps://example.com/p.git')
  // Nothing of it stays in the repository here.
  expect(git(project, 'for-each-ref', 'refs/marnu')).toBe('')
  expect(git(root, 'for-each-ref', 'refs/marnu')).toBe('')
})

test('what is ignored, and what may hold keys, goes only if the user wants it', async () => {
  const project = makeRepository()
  write(project, { '.env': 'K=1\n', 'x.log': 'log\n', id_rsa: 'key\n' })
  const found = await folders.find(project, { isAlone: false })
  expect((await found.measure(null)).privateFiles).toEqual({ names: ['.env', 'x.log', 'id_rsa'], count: 3, bytes: 12 })
  expect(filesIn(await carry(project, { withPrivateFiles: true }))).toEqual(
    expect.arrayContaining(['.env', 'id_rsa', 'x.log']),
  )
})

test.each<[string, (project: string) => string]>([
  [
    'a history that is cut off',
    (project) => (git(home, 'clone', '-q', '--depth=1', `file://${project}`, 'shallow'), 'shallow'),
  ],
  ['no branch', (project) => (git(project, 'switch', '-q', '--detach'), 'project')],
  [
    'no commit yet',
    () => {
      write(path.join(home, 'fresh'), { 'a.txt': 'a\n', 'b.txt': 'b\n' })
      git(path.join(home, 'fresh'), 'init', '-q', '-b', 'main')
      git(path.join(home, 'fresh'), 'add', 'a.txt')
      return 'fresh'
    },
  ],
])('a repository with %s arrives, too', async (_, make) => {
  const project = makeRepository()
  git(project, 'commit', '-q', '--allow-empty', '-m', 'second')
  const folder = path.join(home, make(project))
  write(folder, { 'new.txt': 'new\n' })
  const there = await carry(folder)
  expect(git(there, 'status', '--porcelain', '--branch').replace(/\.\.\..*/, '')).toBe(
    git(folder, 'status', '--porcelain', '--branch').replace(/\.\.\..*/, ''),
  )
})

test('a folder of its own goes without the repository that lies around it', async () => {
  const project = makeRepository()
  write(project, { 'talk/notes.txt': 'notes\n', 'talk/.env': 'K=1\n' })
  const there = await carry(path.join(project, 'talk'), { isAlone: true })
  expect(filesIn(there)).toEqual(['notes.txt'])
  expect(fs.existsSync(path.join(there, '.git'))).toBe(false)
})

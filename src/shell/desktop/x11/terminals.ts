import fs from 'node:fs/promises'

/** What a program opens that shows a terminal, whatever it is called. */
const TERMINAL_FILES = ['/dev/ptmx', '/dev/pts/ptmx']

/** Whether a program, or one that it has started, shows a terminal. Who doesn't let us look does. */
export async function ownsTerminal(program: number): Promise<boolean> {
  const files = await openFiles(program)
  if (!files || files.some(isTerminal)) return true
  const parents = await readParents()
  const family = new Set([program])
  for (const member of family) for (const [child, parent] of parents) if (parent === member) family.add(child)
  const found = await Promise.all([...family].map(openFiles))
  return found.some((some) => some?.some(isTerminal))
}

const isTerminal = (file: string) => TERMINAL_FILES.includes(file)

async function openFiles(pid: number): Promise<readonly string[] | null> {
  const folder = `/proc/${pid}/fd`
  const names = await fs.readdir(folder).catch(() => null) // it has ended, or belongs to somebody else
  return names && Promise.all(names.map((name) => fs.readlink(`${folder}/${name}`).catch(() => '')))
}

async function readParents(): Promise<ReadonlyMap<number, number>> {
  const pids = (await fs.readdir('/proc')).filter((name) => /^\d+$/.test(name))
  const found = await Promise.all(
    pids.map(async (pid) => {
      const stat = await fs.readFile(`/proc/${pid}/stat`, 'utf8').catch(() => '') // it has ended
      // The program's name stands in parentheses and may hold anything.
      const [, parent = 0] = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
      return [Number(pid), Number(parent)] as const
    }),
  )
  return new Map(found)
}

import { createLocalDb } from '../index'

/**
 * A host process of its own for tests that kill one, run two, or give it a small disk. It gets a list of steps, does
 * them in order and prints the answer of each as one line of JSON.
 */
interface HostOptions {
  readonly userDataDir: string
  readonly migrationsDir: string
  readonly workersDir: string
  readonly steps: readonly ('start' | 'write' | 'count')[]
}

const { steps, ...options }: HostOptions = JSON.parse(process.argv[2] ?? '{}')
const print = (answer: unknown) => process.stdout.write(`${JSON.stringify(answer)}\n`)
const localDb = createLocalDb({ ...options, text: (key, values) => `${key} ${JSON.stringify(values)}` })

/** Writes until it fails or has written enough, and tells each row that was acknowledged. */
async function write() {
  const { queryOne, exec } = localDb.getDbClient()
  const { first } = (await queryOne<{ first: number }>('SELECT count(*) AS first FROM project_aliases')) ?? { first: 0 }
  const filler = 'x'.repeat(500)
  for (let row = first; row < first + 10_000; row += 10) {
    const batch = Array.from({ length: 10 }, (_, index) => row + index)
    const writes = batch.map((id) =>
      exec('INSERT INTO project_aliases (project_key, alias, updated_at) VALUES (?, ?, ?)', [`row ${id}`, filler, id]),
    )
    const results = await Promise.allSettled(writes)
    for (const [index, result] of results.entries()) {
      if (result.status === 'fulfilled') print({ written: batch[index] })
      else return print({ failed: (result.reason as { code?: string }).code })
    }
  }
  print({ finished: true })
}

for (const step of steps) {
  if (step === 'start') print(await localDb.ensureReady('local'))
  else if (step === 'write') await write()
  else print(await localDb.getDbClient().queryOne('SELECT count(*) AS rows FROM project_aliases'))
}
await localDb.dispose()

import { type ChildProcess, spawn } from 'node:child_process'
import { closedEnvironment } from './host'
import { startXServer } from './xServer'

export interface OwnDisplay {
  readonly name: string
  readonly env: Readonly<Record<string, string>>
  start(program: string, ...args: readonly string[]): ChildProcess
  /** Ends it with all that was started on it. */
  stop(): void
}

/** A screen for one app, on which something arranges the windows. */
export async function ownDisplay(home: string, size = '1280x800'): Promise<OwnDisplay> {
  const { server, display: name } = await startXServer(size)
  const env = { ...closedEnvironment(home), DISPLAY: name, LANG: 'C.UTF-8' }
  const children: ChildProcess[] = []
  const start = (program: string, ...args: readonly string[]) => {
    const child = spawn(program, args, { env, stdio: ['pipe', 'pipe', 'ignore'] })
    children.push(child)
    return child
  }
  start('openbox')
  return {
    ...{ name, env, start },
    stop() {
      for (const child of [...children.reverse(), server]) child.kill()
    },
  }
}

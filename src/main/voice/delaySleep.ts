import { spawn } from 'node:child_process'
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'

/**
 * Has the computer wait a moment before it sleeps, so that the microphone is let go first. It waits for as long as the helper
 * runs, a few seconds at most. The answer lets it sleep. Systems without the helper sleep at once.
 */
export function delaySleep(log: Pick<Logger, 'info'>): () => void {
  if (process.platform !== 'linux') return () => {}
  const purpose = ['--what=sleep', '--mode=delay', '--who=Marnu', '--why=The microphone is let go first']
  // It ends with its input, and so with this process, too.
  const helper = spawn('systemd-inhibit', [...purpose, 'cat'], { stdio: ['pipe', 'ignore', 'ignore'] })
  helper.on('error', (error) => log.info('sleep is not delayed', { error: errorText(error) }))
  helper.stdin.on('error', () => {}) // it has ended before us
  return () => helper.stdin.end()
}

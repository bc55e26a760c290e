/*
 * Runs the helper for keys and turns its lines of JSON into calls of onChange. Each "keys" line
 * lists the names that are down; areNativeKeysPressed compares them with the wanted keys, and a
 * Press function drops repeats. That function outlives a restart of the helper, so the state of
 * the key carries over. The caller gets a stop function once the helper has said "ready".
 */
import { spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { GlobalKeys, Unsubscribe } from '../../types'
import { areNativeKeysPressed } from './nativeKeys'

const START_LIMIT_MS = 5_000
const MAX_RESTARTS = 5
const RESTART_MS = 1_000
/** Whoever wants a modifier for another key presses that one sooner. */
const ALONE_MS = 150

interface ListenerOptions {
  readonly program: string
  readonly keys: GlobalKeys
  readonly onChange: (isDown: boolean) => void
  readonly log: (text: string) => void
}

/** Hears from a helper which keys are down, and starts it again when it ends. Fails when it can't listen. */
export async function listenToKeys({ program, keys, onChange, log }: ListenerOptions): Promise<Unsubscribe> {
  const press = keys.isAlone ? pressedAlone(onChange) : pressed(onChange)
  let restarts = 0
  let isOver = false
  let end = () => {}

  function start(): Promise<void> {
    return new Promise((resolve, reject) => {
      const child = spawn(program, [], { stdio: ['ignore', 'pipe', 'ignore'], windowsHide: true })
      // Without "ready" in time the helper is killed, and its "close" then rejects the start.
      const timer = setTimeout(() => child.kill(), START_LIMIT_MS)
      end = () => child.kill()
      createInterface({ input: child.stdout }).on('line', (line) => {
        const { type, message, keys: names } = parseJsonRecord(line) ?? {}
        if (type === 'ready') {
          clearTimeout(timer)
          resolve()
        } else if (type === 'error') {
          reject(new Error(typeof message === 'string' ? message : 'the keys can not be heard'))
          child.kill()
        } else if (type === 'keys' && Array.isArray(names) && !isOver) {
          const down = names.filter((name) => typeof name === 'string')
          press(areNativeKeysPressed(down, keys), down.length === 0)
        }
      })
      child.once('error', reject)
      child.once('close', () => {
        clearTimeout(timer)
        reject(new Error('the helper for keys has ended'))
        // A helper that ends can't report a release any more, so a key that was down is let go
        // here.
        press(false, true)
      })
      child.once('exit', () => {
        // Waits 1, 2, 4, 8 and 16 seconds; the count is never reset, so five restarts are all
        // there are.
        if (!isOver && restarts < MAX_RESTARTS) setTimeout(again, RESTART_MS * 2 ** restarts++).unref()
      })
    })
  }

  function again(): void {
    // Checked again, since stop may have been called during the wait.
    if (!isOver) start().catch((error: Error) => log(`no key is heard: ${error.message}`))
  }

  const stop = () => {
    // Set before the kill, or the exit would plan a restart.
    isOver = true
    end()
    press(false, true)
  }
  await start().catch((error) => {
    stop()
    throw error
  })
  return stop
}

type Press = (isDown: boolean, isAllUp: boolean) => void

function pressed(onChange: (isDown: boolean) => void): Press {
  let wasDown = false
  return (isDown) => {
    if (isDown !== wasDown) onChange(isDown)
    wasDown = isDown
  }
}

/** A modifier counts only when no other key joins it: then it is meant for that one, until all are up again. */
function pressedAlone(onChange: (isDown: boolean) => void): Press {
  const tell = pressed(onChange)
  let waiting: NodeJS.Timeout | undefined
  let isSpoilt = false
  return (isDown, isAllUp) => {
    // Still true after the timer has fired; the repeated "down" below is then dropped by pressed.
    const wasWaiting = waiting !== undefined
    clearTimeout(waiting)
    waiting = undefined
    if (isAllUp) {
      // A tap shorter than 150 ms is told on release, as down and up at once.
      if (wasWaiting && !isSpoilt) tell(true, false)
      tell(false, true)
      isSpoilt = false
    } else if (!isDown) isSpoilt = true
    else if (!isSpoilt) waiting = setTimeout(() => tell(true, false), ALONE_MS)
  }
}

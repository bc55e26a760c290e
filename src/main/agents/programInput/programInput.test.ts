/*
 * Runs real `sh` and `curl` processes against what `createProgramInput` sets up and checks what
 * they print. Each test gets its input from `start`, whose callback plays the user and whose
 * `asked` records the questions. The environment from `variablesFor` is what leads a process back
 * to that input and its session.
 */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { afterEach, expect, test } from 'vitest'
import { createProgramInput, type ProgramQuestion } from '.'

const run = promisify(execFile)
const log = { info: () => {}, warn: () => {} }
/**
 * `splice(0)` empties the list as it hands it over, so that no input is disposed of again after
 * the next test.
 */
const made: ReturnType<typeof createProgramInput>[] = []
afterEach(() => Promise.all(made.splice(0).map(({ dispose }) => dispose())))

function start(answer: (question: ProgramQuestion, signal: AbortSignal) => Promise<string | undefined>) {
  const asked: [sessionId: string, question: ProgramQuestion][] = []
  const input = createProgramInput({
    log,
    ask(sessionId, question, signal) {
      asked.push([sessionId, question])
      return answer(question, signal)
    },
  })
  made.push(input)
  return { ...input, asked }
}

/** As sudo does, which prints nothing of it. */
const ask = (prompt: string) => ['-c', `answer=$("$SUDO_ASKPASS" '${prompt}') && echo "got $answer"; true`]

test('what the user types reaches the program that asks, which is named by its command line', async () => {
  // The apostrophe and the umlauts would show an answer that is quoted or encoded wrongly on its
  // way.
  const { variablesFor, asked } = start(async ({ isSecret }) => (isSecret ? "it's ädä" : 'yes'))
  const env = await variablesFor('session', {})
  expect((await run('sh', ask('[sudo] password for ada: '), { env })).stdout).toBe("got it's ädä\n")
  expect((await run('sh', ask('Go on (yes/no/[fingerprint])?'), { env })).stdout).toBe('got yes\n')
  // The space that ended the prompt is gone from the question.
  expect(asked[0]).toEqual([
    'session',
    { prompt: '[sudo] password for ada:', program: expect.stringContaining('SUDO_ASKPASS'), isSecret: true },
  ])
})

test('nobody is asked for strangers, and who refuses leaves the program without an answer', async () => {
  const { variablesFor, asked } = start(async () => undefined)
  const env = await variablesFor('session', {})
  // The shell prints "got" only when the askpass program succeeds, so an empty output means that
  // it failed, not that it gave an empty answer.
  expect((await run('sh', ask('Password:'), { env })).stdout).toBe('')
  expect(asked).toHaveLength(1)
  expect((await run('sh', ask('Password:'), { env: { ...env, MARNU_INPUT_ROUTE: 'guessed' } })).stdout).toBe('')
  // A program that says it were another one.
  const socket = `${env.SUDO_ASKPASS?.slice(0, -'ask'.length)}socket`
  // The socket lies beside the askpass program: `/x/ask` gives `/x/socket`. The route is the real
  // one, so that only the pid sent below is false.
  const claim = ['-s', '--unix-socket', socket, '-H', `x-marnu-input-route: ${env.MARNU_INPUT_ROUTE}`]
  const { stdout } = await run('curl', [
    ...claim,
    '-H',
    'x-marnu-input-pid: 1',
    '-d',
    'prompt=x',
    'http://localhost/askpass',
  ])
  expect(stdout).toBe('')
  // Still the one question from before: neither the guessed route nor the false pid has led to
  // another.
  expect(asked).toHaveLength(1)
  expect(await variablesFor('session', { SUDO_ASKPASS: '/mine', SSH_ASKPASS: '/mine' })).toEqual({
    MARNU_INPUT_ROUTE: env.MARNU_INPUT_ROUTE,
  })
})

test('a question goes with the program that has asked it', async () => {
  let withdrawn = false
  const { variablesFor, asked } = start(
    (_, signal) =>
      new Promise((resolve) =>
        signal.addEventListener('abort', () => {
          withdrawn = true
          resolve(undefined)
        }),
      ),
  )
  // `exec` puts the askpass program in place of the shell, so that `kill` ends the one that asks
  // and not just its parent.
  const program = execFile('sh', ['-c', 'exec "$SUDO_ASKPASS" Password:'], { env: await variablesFor('session', {}) })
  // Killed any earlier, the program might not have asked yet, and there would be nothing to
  // withdraw.
  await expect.poll(() => asked.length).toBe(1)
  program.kill()
  await expect.poll(() => withdrawn).toBe(true)
})

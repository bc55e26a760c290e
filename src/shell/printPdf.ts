/*
 * Turns HTML into PDF bytes by way of a temporary folder that holds the page, the browser's
 * profile and the output. The browser is looked up before the folder is made, so a failed lookup
 * leaves nothing behind; from then on the folder is removed whether printing succeeds or fails.
 */
import { spawn } from 'node:child_process'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { browserProgram } from './findBrowser'

const TIME_LIMIT_MS = 60_000

/**
 * Prints a page that nobody sees, in a browser of its own with an empty profile. It reaches no network; whether it runs
 * scripts or loads files is up to its own policy.
 */
export async function printPdf(html: string, env: Readonly<Record<string, string | undefined>>): Promise<Uint8Array> {
  const program = await browserProgram(env)
  const folder = await mkdtemp(path.join(os.tmpdir(), 'marnu-print-'))
  try {
    const [page, output] = ['page.html', 'page.pdf'].map((name) => path.join(folder, name)) as [string, string]
    await writeFile(page, html)
    // Chromium does not start as root with its sandbox on, hence the extra flag for user 0;
    // Windows has no getuid. The resolver rule makes host names fail, and the proxy covers numeric
    // addresses, which need no lookup.
    await run(program, [
      '--headless=new',
      `--user-data-dir=${path.join(folder, 'profile')}`,
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      '--host-resolver-rules=MAP * ~NOTFOUND',
      '--proxy-server=http://127.0.0.1:9',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-extensions',
      '--disable-gpu',
      '--no-first-run',
      '--no-pdf-header-footer',
      `--print-to-pdf=${output}`,
      pathToFileURL(page).href,
    ])
    return new Uint8Array(await readFile(output))
  } finally {
    // Processes of the browser may hold or write profile files for a moment after it has ended, so
    // removal is tried again.
    await rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 })
  }
}

function run(program: string, args: readonly string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { stdio: ['ignore', 'ignore', 'pipe'], windowsHide: true })
    let complaints = ''
    child.stderr.on('data', (text) => {
      // Reading on keeps the pipe from filling up and stalling the browser; only the last 500
      // characters are kept for the error.
      complaints = (complaints + text).slice(-500)
    })
    // A killed browser closes with the code null, so running out of time rejects like any other
    // failure.
    const timer = setTimeout(() => child.kill('SIGKILL'), TIME_LIMIT_MS)
    child.on('error', reject)
    // Waits for close and not exit, because only then has all of stderr arrived.
    child.on('close', (code) => {
      clearTimeout(timer)
      if (code === 0) resolve()
      else reject(new Error(`the page could not be printed: ${complaints.trim().split('\n').at(-1) ?? code}`))
    })
  })
}

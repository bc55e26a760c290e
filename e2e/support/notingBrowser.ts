/*
 * Writes an `xdg-open` script that appends its first argument to a file in the home folder, and
 * reads that file back for the test.
 */
import fs from 'node:fs'
import path from 'node:path'
import { pathWith, until } from './host'

/** The user's browser, which only notes what it is to open. */
export function notingBrowser(home: string) {
  const programs = path.join(home, 'bin')
  const opened = path.join(home, 'opened')
  // Throws if `bin` exists already, so one call per home.
  fs.mkdirSync(programs)
  fs.writeFileSync(path.join(programs, 'xdg-open'), `#!/bin/sh\necho "$1" >> "${opened}"\n`, { mode: 0o755 })
  return {
    env: { PATH: pathWith(programs) },
    openedAddress: () =>
      until('the browser', async () => fs.existsSync(opened) && fs.readFileSync(opened, 'utf8').trim()),
  }
}

import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import type { askProgram, ProgramAnswer, ShortProgram } from '../../foundation/shortPrograms'

const VARIABLE = 'MARNU_SSH_PASSPHRASE'
/** A wrong passphrase is asked for again and again, until nobody answers. */
const HELPER = `#!/bin/sh
case "$1" in "Bad passphrase"*) echo "wrong passphrase" >&2; exit 1 ;; esac
printf '%s\\n' "$${VARIABLE}"
`

/** Runs a program of OpenSSH that asks for a passphrase. It stands on no command line, where every user could read it. */
export async function askWithPassphrase(
  ask: typeof askProgram.call,
  passphrase: string,
  program: ShortProgram,
): Promise<ProgramAnswer> {
  const folder = await fs.mkdtemp(path.join(os.tmpdir(), 'marnu-ssh-'))
  try {
    const helper = path.join(folder, 'askpass')
    await fs.writeFile(helper, HELPER, { mode: 0o700 })
    const env = {
      ...program.env,
      ...{ [VARIABLE]: passphrase, SSH_ASKPASS: helper, SSH_ASKPASS_REQUIRE: 'force' },
      DISPLAY: program.env?.DISPLAY ?? ':0', // older versions ask the helper only where there is one
    }
    return await ask({ ...program, env })
  } finally {
    await fs.rm(folder, { recursive: true, force: true })
  }
}

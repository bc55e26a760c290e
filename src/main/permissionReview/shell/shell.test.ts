import { expect, it } from 'vitest'
import { classifyShellCommand, powerShellExecCommand } from '.'
import { POWERSHELL_VERDICTS } from './powershell/verdicts'
import { VERDICTS } from './verdicts'

const ROOT = '/work/project'

it.each([
  ['a POSIX shell', VERDICTS, (command: string) => command],
  ['PowerShell', POWERSHELL_VERDICTS, powerShellExecCommand],
] as const)('judges commands for %s by what they do', (_, verdicts, commandOf) => {
  const wrong = Object.entries(verdicts).flatMap(([verdict, commands]) =>
    commands.flatMap((command) => {
      const found = classifyShellCommand(commandOf(command), [ROOT])
      return found === verdict ? [] : [`${command}: ${found}, not ${verdict}`]
    }),
  )
  expect(wrong).toEqual([])
})

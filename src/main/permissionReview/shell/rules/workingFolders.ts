import fs from 'node:fs'
import os from 'node:os'
import { unwrapCommand } from '../programs/wrappers'
import type { ShellCommand, ShellWord } from '../reading/types'
import type { Scene } from '../types'
import { locate } from './places'

const CHANGES = new Set(['cd', 'chdir', 'pushd', 'popd', 'eval', 'source', '.'])

/** Where each command of a list runs. */
export function segmentWorkingDirs(commands: readonly ShellCommand[], start: Scene): readonly Scene[] {
  let scene = start
  return commands.map(({ words, separatorAfter, isGrouped }) => {
    const own = scene
    const command = unwrapCommand(words).words
    const isChange = CHANGES.has(command[0]?.text ?? '')
    // Whether the change came about isn't known behind an "or", nor where a group ends.
    const isLost = (isChange && isGrouped) || ((isChange || scene.hasMoved) && separatorAfter === 'or')
    if (isLost) scene = { ...scene, cwd: undefined, hasMoved: true }
    else if (isChange && separatorAfter !== 'pipe' && separatorAfter !== 'background') {
      const target = directoryChangeTarget(command, scene)
      // Where the next command runs all the same, it may run here.
      const isSure = separatorAfter === 'and' || scene.options.destructivePathResolution !== 'host'
      scene = { ...scene, cwd: isSure || (target && fs.existsSync(target)) ? target : undefined, hasMoved: true }
    }
    return own
  })
}

/** The folder to which a command changes; nothing when that can't be told. */
function directoryChangeTarget(words: readonly ShellWord[], scene: Scene): string | undefined {
  const operands = words.slice(1).filter(({ text }) => !/^-[eLP@n]*$/.test(text) || text === '-')
  const [target, ...more] = operands
  // With a search path, the folder may lie anywhere.
  if (!/^(?:cd|chdir|pushd)$/.test(words[0]?.text ?? '') || more.length || process.env.CDPATH) return undefined
  if (!target) return words[0]?.text === 'pushd' ? undefined : os.homedir()
  return /^[-+]/.test(target.text) || /[*?[{]/.test(target.text) ? undefined : locate(target.text, scene)
}

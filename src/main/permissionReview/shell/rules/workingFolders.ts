import os from 'node:os'
import { unwrapCommand } from '../programs/wrappers'
import type { ShellCommand, ShellWord } from '../reading/types'
import type { Scene } from '../types'
import { isFolder, locate } from './commandPlaces'

const CHANGES = new Set(['cd', 'chdir', 'pushd', 'popd', 'eval', 'source', '.'])
/** A folder that is there now may be gone behind these. */
const REMOVES = new Set(['rm', 'rmdir', 'mv', 'trash'])

/** Where each command of a script runs. */
export function segmentWorkingDirs(commands: readonly ShellCommand[], start: Scene): readonly Scene[] {
  let scene = start
  // Commands that are joined by "and" or "or" make a list. What follows it runs whatever came of the list.
  let listStart = start
  let runsSurely = true
  let isSureAfterwards = true
  let hasRemoved = false
  return commands.map(({ words, separatorAfter, isGrouped }, index) => {
    const own = scene
    const command = unwrapCommand(words).words
    const isChange = CHANGES.has(command[0]?.text ?? '')
    // Shells differ in whether the last command of a pipe changes their own folder. Started by another program, none does.
    const isElsewhere = commands[index - 1]?.separatorAfter === 'pipe' || command[0] !== words[0]
    const isUnclear = isChange && (isGrouped || isElsewhere)
    let succeeds = false
    if (isUnclear || ((isChange || scene.hasMoved) && separatorAfter === 'or')) scene = withoutFolder(scene)
    else if (isChange && separatorAfter !== 'pipe') {
      const target = directoryChangeTarget(command, scene)
      succeeds =
        target !== undefined && !hasRemoved && (scene.options.destructivePathResolution !== 'host' || isFolder(target))
      isSureAfterwards &&= runsSurely && succeeds
      scene = { ...scene, cwd: target, hasMoved: true }
    }
    runsSurely &&= succeeds
    hasRemoved ||= REMOVES.has(command[0]?.text ?? '')
    if (separatorAfter === undefined || separatorAfter === 'background') {
      if (separatorAfter === 'background') scene = listStart
      else if (!isSureAfterwards) scene = withoutFolder(scene)
      listStart = scene
      runsSurely = true
      isSureAfterwards = true
    }
    return own
  })
}

const withoutFolder = (scene: Scene): Scene => ({ ...scene, cwd: undefined, hasMoved: true })

/** The folder to which a command changes; nothing when that can't be told. */
function directoryChangeTarget(words: readonly ShellWord[], scene: Scene): string | undefined {
  const operands = words.slice(1).filter(({ text }) => !/^-[eLP@n]*$/.test(text) || text === '-')
  const [target, ...more] = operands
  // With a search path, the folder may lie anywhere.
  if (!/^(?:cd|chdir|pushd)$/.test(words[0]?.text ?? '') || more.length || process.env.CDPATH) return undefined
  if (!target) return words[0]?.text === 'pushd' ? undefined : os.homedir()
  return /^[-+]/.test(target.text) || /[*?[{]/.test(target.text) ? undefined : locate(target.text, scene)
}

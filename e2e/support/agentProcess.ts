import fs from 'node:fs'
import type { RunningApp } from './host'

/** The program of an agent that the host has started. */
export function agentOf({ host }: RunningApp): number {
  const children = fs.readFileSync(`/proc/${host.pid}/task/${host.pid}/children`, 'utf8').trim().split(' ').map(Number)
  const agent = children.find((pid) => /^(claude|codex|pi)\b/.test(commandOf(pid)))
  if (!agent) throw new Error('no agent runs')
  return agent
}

function commandOf(pid: number): string {
  try {
    return fs.readFileSync(`/proc/${pid}/cmdline`, 'utf8').replace(/^\S*\//, '')
  } catch {
    return '' // It has just ended.
  }
}

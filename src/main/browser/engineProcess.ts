import os from 'node:os'
import path from 'node:path'
import type { Helper, Shell } from '../../shell/types'
import { helperEnvironment } from '../foundation/helperEnvironment'
import type { HostText } from '../foundation/types'
import type { EngineCalls, EngineEvent, EngineReply, EngineRequest } from './engine/protocol'
import { PageRefusal } from './engine/refusal'
import { type HeldBackTexts, heldBackTexts } from './guard'
import type { ManagedEvent } from './managed/protocol'

export interface PageTheme {
  isDark(): boolean
  onDarkChange(listener: (isDark: boolean) => void): () => void
}

export interface EngineProcess {
  /** Starts the process where none runs. */
  ask<Call extends keyof EngineCalls>(
    call: Call,
    ...input: Parameters<EngineCalls[Call]>
  ): Promise<ReturnType<EngineCalls[Call]>>
  isRunning(): boolean
  dispose(): void
}

/** What the process is told at its start. */
export interface EngineStart {
  /** Empty for a browser with a window of its own, which the host orders apart. */
  readonly program: string
  readonly profileDir: string
  /** In which sites answer where they can. */
  readonly language?: string
  /** Sites are dark where they can. */
  readonly isDark?: boolean
  readonly texts: HeldBackTexts
  readonly artifactsDir: string
  readonly downloadsDir: string
  readonly scriptsDir: string
}

type StartDeps = { readonly shell: Pick<Shell, 'paths'>; readonly t: HostText }

/** The arguments of its script. */
export const engineArguments = (
  { shell, t }: StartDeps,
  of: Pick<EngineStart, 'program' | 'profileDir' | 'artifactsDir' | 'language' | 'isDark'>,
): readonly string[] => {
  const { downloads, app } = shell.paths
  const start: EngineStart = {
    ...{ ...of, texts: heldBackTexts(t), downloadsDir: downloads },
    scriptsDir: path.join(app, 'dist/bridge'),
  }
  return [JSON.stringify(start)]
}

interface EngineProcessOptions {
  readonly shell: Pick<Shell, 'startHelper' | 'browserProgram' | 'paths'>
  readonly profileDir: () => string
  readonly t: HostText
  readonly language?: () => string
  readonly theme?: Pick<PageTheme, 'isDark'>
  /** Keeps the files that pages give, while it runs. */
  readonly artifactsDir: () => string
  readonly onEvent: (event: EngineEvent) => void
  /** All pages are gone with it. */
  readonly onEnded: () => void
}

/** The process that has the browser for foreign pages. One that hangs or dies takes nothing else with it. */
export function createEngineProcess(options: EngineProcessOptions): EngineProcess {
  const { shell, profileDir, artifactsDir, language, theme, onEvent, onEnded } = options
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  let running: Promise<Helper> | undefined
  let count = 0
  let isOver = false

  async function start(): Promise<Helper> {
    const program = await shell.browserProgram()
    const helper = shell.startHelper('webBrowser', {
      serviceName: 'marnu-browser',
      workingDir: os.tmpdir(),
      env: { ...helperEnvironment(), HOME: os.homedir() },
      args: engineArguments(options, {
        ...{ program, profileDir: profileDir(), artifactsDir: artifactsDir() },
        ...(language && { language: language() }),
        ...(theme && { isDark: theme.isDark() }),
      }),
    })
    helper.on('message', (message) => {
      const told = message as EngineReply | EngineEvent | ManagedEvent
      // What its own window tells is heard elsewhere.
      if ('managed' in told) return
      if ('event' in told) return void (isOver || onEvent(told))
      const reply = told
      const asked = waiting.get(reply.id)
      waiting.delete(reply.id)
      if (reply.ok) asked?.resolve(reply.value)
      else asked?.reject(new PageRefusal(reply.message, reply.about))
    })
    helper.on('exit', () => {
      running = undefined
      for (const { reject } of waiting.values()) reject(new Error('the browser has ended'))
      waiting.clear()
      onEnded()
    })
    return helper
  }

  return {
    async ask(call, ...[input]) {
      running ??= start().catch((error) => {
        running = undefined
        throw error
      })
      const helper = await running
      const id = ++count
      return new Promise((resolve, reject) => {
        waiting.set(id, { resolve: resolve as (value: unknown) => void, reject })
        const request: EngineRequest = { id, call, input }
        helper.send(request)
      })
    },
    isRunning: () => running !== undefined,
    dispose() {
      isOver = true
      void running?.then((helper) => helper.kill())
    },
  }
}

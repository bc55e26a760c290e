/*
 * Runs the shared adapter cases against the fake agent, extended so that it plays the scripted
 * answers without a model or a process. Each `send` first goes through the fake's own method, then
 * adds the text to what was told under the conversation's id, and then starts the matching events.
 * Since that record belongs to the adapter and not to the handle, a later session with the same id
 * still finds it; packing writes it to a file for another adapter.
 */
import fs from 'node:fs'
import path from 'node:path'
import {
  done,
  endTool,
  FakeAgent,
  type FakeHandle,
  fail,
  say,
  useTool as toolCall,
} from '../../engine/testing/fakeAgent'
import type { AgentAdapter, AgentStartOptions } from '../../engine/types'
import { describeAdapterContract } from './adapterContract'

// Tests of the engine believe the fake agent, so it has to keep what the real ones keep.

type UnpackRequest = Parameters<NonNullable<AgentAdapter['unpackConversation']>>[0]

/** Plays the answers of the contract. */
class PlayingAgent extends FakeAgent {
  hasRun = false
  request = { model: '', text: '' }
  readonly #told = new Map<string, string>()

  override async startSession(options: AgentStartOptions): Promise<FakeHandle> {
    const handle = await super.startSession(options)
    const send = handle.send.bind(handle)
    handle.send = async (message, sendOptions) => {
      await send(message, sendOptions)
      const id = handle.requestSessionId ?? ''
      this.#told.set(id, `${this.#told.get(id) ?? ''}\n${message.content}`)
      this.request = { model: handle.model, text: this.#told.get(id) ?? '' }
      // Not awaited, so `send` resolves while a TOOL turn may still wait in `ask`.
      void this.#play(handle, String(message.content), sendOptions?.rights?.reach === 'words')
    }
    return handle
  }

  async packConversation(id: string, folder: string): Promise<boolean> {
    const told = this.#told.get(id)
    if (told !== undefined) fs.writeFileSync(path.join(folder, id), told)
    return told !== undefined
  }

  async unpackConversation({ folder, packedId, sdkSessionId }: UnpackRequest): Promise<boolean> {
    this.#told.set(sdkSessionId, fs.readFileSync(path.join(folder, packedId), 'utf8'))
    return true
  }

  async #play(handle: FakeHandle, text: string, isWordsOnly: boolean): Promise<void> {
    // Two texts and no end: enough for the cases that wait for more than one text, and the turn
    // stays open until an abort or `kill` ends it.
    if (text === 'SLOW') return handle.emit(say('0 '), say('1 '))
    if (text === 'and now') return handle.emit(say('ok'), done())
    if (text === 'TOOL') {
      const mode = handle.calls.findLast((call) => call.startsWith('setPermissionMode'))
      handle.emit(toolCall(`tool-${handle.messages.length}`))
      const requestId = `request-${handle.messages.length}`
      if (isWordsOnly) return handle.emit(endTool(`tool-${handle.messages.length}`), done())
      const isFree = mode?.endsWith('bypassPermissions')
      const answer = isFree || (await handle.ask({ kind: 'permission', requestId, toolName: 'Bash', input: {} }))
      // In the free mode `answer` is true and `ask` is not called; otherwise it is the resolver's
      // answer, and deny gives false.
      this.hasRun = answer === true || ('behavior' in answer && answer.behavior === 'allow')
      handle.emit(endTool(`tool-${handle.messages.length}`))
    }
    handle.emit(say('one two three'), done())
  }
}

describeAdapterContract('the fake agent', async () => {
  const adapter = new PlayingAgent()
  return {
    adapter,
    start: {
      sessionId: 'session-1',
      sessionInstanceId: 'instance-1',
      workingDir: '/work',
      model: 'fake-model',
      effort: null,
      permissionMode: 'default',
    },
    otherModel: 'other-model',
    freeMode: 'bypassPermissions',
    lastRequest: () => adapter.request,
    toolHasRun() {
      const { hasRun } = adapter
      adapter.hasRun = false
      return hasRun
    },
    // No process exists here, so a kill is just a reported failure, whichever signal is passed.
    kill: () => adapter.handle.emit(fail('gone', 'process_exit')),
    close: async () => undefined,
  }
})

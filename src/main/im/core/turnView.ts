import type { AgentEventData, SessionEvent } from '@marnu/maker-shared/agentEvents'
import { oneLine } from '@marnu/maker-shared/references/agentReferences'
import { parentToolUseIdOf } from '@marnu/maker-shared/subagents'
import type { HostText } from '../../foundation/types'
import { StreamedTexts } from '../../sessions'
import { withoutPictures } from './answerPictures'
import { retryText } from './failureText'

const RECENT_STEPS = 4
const MAX_LABEL_CHARS = 80
/** Of a long answer the end is news, and messages that grow have a limit. */
const MAX_LIVE_CHARS = 3000

interface Step {
  readonly key: string
  readonly isThinking: boolean
  label: string
}

/** What a chat sees of a turn while it runs: what the agent says, and above it what it is doing. */
export class TurnView {
  readonly #startedAt: number
  readonly #texts = new StreamedTexts(() => {})
  /** What the agent has said, in its order. */
  readonly #said = new Set<ReturnType<StreamedTexts['receive']>>()
  readonly #steps: Step[] = []
  readonly #known = new Set<string>()
  #isWriting = false
  /** The agent tries something again. */
  #retry: AgentEventData['error'] | undefined
  /** With which the turn has ended. */
  failure: AgentEventData['error'] | undefined
  #tokenSpeed = 0
  /** A question that waits for the user. */
  waitsFor = ''

  constructor(startedAt: number) {
    this.#startedAt = startedAt
  }

  /** True when something shows another way now. */
  note({ type, data, agentMeta = {} }: SessionEvent, now: number): boolean {
    if (parentToolUseIdOf(agentMeta)) return false
    switch (type) {
      case 'text':
        return this.#noteText(data, now)
      case 'thinking':
        return this.#noteStep(`thinking:${data.blockId || 'current'}`, data.text, true, data.stage === 'delta')
      case 'tool_use':
        if (data.runtimeActivity) return false
        this.#texts.close('')
        return this.#noteStep(`tool:${data.toolUseId ?? this.#known.size}`, labelOf(data), false)
      case 'status':
        this.#tokenSpeed = data.tokenSpeed ?? this.#tokenSpeed
        return false
      case 'error':
        this.#retry = data.willRetry ? data : undefined
        if (!data.willRetry) this.failure = data
        return data.willRetry === true
      default:
        return false
    }
  }

  /** As the chat reads it: pictures go by themselves. */
  get answer(): string {
    return withoutPictures(this.wholeAnswer).text
  }

  get hasSpoken(): boolean {
    return this.#said.size > 0
  }

  get wholeAnswer(): string {
    return [...this.#said]
      .map(({ text }) => text.trim())
      .filter(Boolean)
      .join('\n\n')
  }

  /** Markdown for the message that grows. */
  render(t: HostText, now: number, from = 0): string {
    const answer = this.answer.slice(from).trim()
    const body = answer.length > MAX_LIVE_CHARS ? `…${answer.slice(-MAX_LIVE_CHARS)}` : answer
    return [this.#activity(t, now), body].filter(Boolean).join('\n\n')
  }

  /** What the agent has done until now, once nothing more is added there. */
  renderSteps(t: HostText, now: number): string {
    return [`⚙️ ${this.#figures(t, now).join(' · ')}`, ...this.#steps.map((step) => stepLine(step, '✓'))].join('\n')
  }

  #noteText(data: AgentEventData['text'], now: number): boolean {
    const piece = { role: 'assistant', scope: '', messageId: data.agentMessageId, meta: {} } as const
    const isWhole = data.isFullText === true
    this.#said.add(
      this.#texts.receive({ ...piece, text: data.text, isWhole, isFinal: data.isFinal === true }, () => now),
    )
    this.#isWriting = true
    this.#retry = undefined
    return true
  }

  #noteStep(key: string, text: string, isThinking: boolean, isPiece = false): boolean {
    const known = this.#steps.find((step) => step.key === key)
    const label = oneLine((isPiece && known ? known.label : '') + text.slice(0, 1000)).slice(0, MAX_LABEL_CHARS)
    if (!label || known?.label === label || (!known && this.#known.has(key))) return false
    if (known) known.label = label
    else {
      this.#known.add(key)
      this.#steps.push({ key, isThinking, label })
      if (this.#steps.length > RECENT_STEPS) this.#steps.shift()
    }
    this.#isWriting = false
    this.#retry = undefined
    return true
  }

  #activity(t: HostText, now: number): string {
    const notices = [this.#retry && retryText(t, this.#retry), this.waitsFor].filter(Boolean)
    if (!this.#steps.length && !notices.length) return ''
    const speed = this.#tokenSpeed ? [`${Math.round(this.#tokenSpeed)} tok/s`] : []
    const head = [t('im.turn.working'), ...this.#figures(t, now), ...speed]
    const isBusy = !this.#isWriting && !notices.length
    const steps = this.#steps.map((step, place) =>
      stepLine(step, isBusy && place === this.#steps.length - 1 ? '▸' : '✓'),
    )
    return [`⚙️ ${head.join(' · ')}`, ...steps, ...notices.map((notice) => `> ⏳ ${notice}`)].join('\n')
  }

  #figures(t: HostText, now: number): readonly string[] {
    const seconds = Math.max(0, Math.round((now - this.#startedAt) / 1000))
    return [
      ...(this.#known.size ? [t('im.turn.steps', { count: this.#known.size })] : []),
      seconds < 60 ? `${seconds} s` : `${Math.floor(seconds / 60)} min ${seconds % 60} s`,
    ]
  }
}

const stepLine = ({ label, isThinking }: Step, mark: string) => `> ${mark} ${isThinking ? '✦ ' : ''}${label}`

/** As in "Bash npm test": what it is about is mostly its first text. */
function labelOf({ toolName, input }: AgentEventData['tool_use']): string {
  const about = input.description ?? input.command ?? input.file_path ?? input.path ?? input.pattern ?? input.query
  const name = toolName.replace(/^mcp__(?:marnu_)?/, '').replaceAll('__', ' · ')
  return typeof about === 'string' ? `${name} ${about}` : name
}

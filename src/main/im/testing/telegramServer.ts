/*
 * Plays Telegram's Bot API over HTTP, where the bot fetches news by long polling and no socket is
 * needed. `push` queues each update and wakes the poll that is waiting, if there is one. An update
 * stays queued until a later `getUpdates` confirms it with a higher offset. The bot's messages are
 * kept in `sent` and changed in place by edits, so a test sees their present state and all earlier
 * texts. Refusals, cuts and slow files can be arranged to see how the bot copes.
 */
import type { IncomingMessage } from 'node:http'
import type { Service } from '../../foundation/network/serviceProxy.testing'

export const TELEGRAM_TOKEN = '700100200:AAscripted-token-for-tests-0123456789'

interface Sent {
  readonly message_id: number
  readonly chat_id: string
  text: string
  keyboard: readonly { readonly text: string; readonly callback_data: string }[]
  /** Each text that it has shown. */
  readonly versions: string[]
}

interface Waiting {
  readonly answer: () => void
  /** Somebody else asks. */
  readonly end: () => void
}

/** Stands for the Bot API, as one bot sees it. */
export function telegramServer() {
  const sent: Sent[] = []
  const files: { readonly method: string; readonly bytes: number; readonly name: string }[] = []
  const reactions = new Map<number, string>()
  /** What the bot has asked for, but for news. */
  const requests: Readonly<Record<string, unknown>>[] = []
  const contents = new Map<string, Buffer | Promise<Buffer>>()
  const refusals: { readonly method: string; readonly code: number; readonly after?: number }[] = []
  let updates: Record<string, unknown>[] = []
  let nextUpdate = 9000
  let nextMessage = 100
  let waiting: Waiting | undefined
  let isCut = false
  let takesRichMessages = false

  // Kept apart from the queue, so that `repeatLast` still has something to send when the bot has
  // confirmed everything.
  let lastUpdate: Record<string, unknown> = {}
  function push(update: object): void {
    lastUpdate = { ...update }
    // Queued before the waiting poll is answered, because that answer sends the queue as it
    // stands.
    updates.push({ update_id: nextUpdate++, ...update })
    waiting?.answer()
  }
  const userOf = (id: number) => ({ id, is_bot: false, first_name: id === 42 ? 'Ann' : 'Mallory' })

  const service: Service = async (request, response) => {
    // For a download the last group holds the file's path instead of a method. `getFile` gives the
    // file's id as its path, so it is also the key in `contents`.
    const [, token, method = ''] = /^\/(?:file\/)?bot([^/]+)\/([^?]+)/.exec(request.url ?? '') ?? []
    const answer = (result: unknown, status = 200) => {
      // A poll can be answered long after it was asked, when its connection may be gone.
      if (response.destroyed) return
      response.writeHead(status, { 'content-type': 'application/json' })
      response.end(JSON.stringify(status === 200 ? { ok: true, result } : result))
    }
    const refuse = (code: number, description: string, retry_after?: number) =>
      answer({ ok: false, error_code: code, description, ...(retry_after && { parameters: { retry_after } }) }, code)
    if (isCut) return void request.socket.destroy()
    if (token !== TELEGRAM_TOKEN) return refuse(401, 'Unauthorized')
    // Waits here if the test gave a promise, which keeps the download open until it resolves.
    if (request.url?.startsWith('/file/')) return void response.end((await contents.get(method)) ?? '')
    const body = await read(request)
    const at = refusals.findIndex((refusal) => refusal.method === method)
    // Takes the refusal out of the list, so each one counts for a single call, in the order in
    // which they were given.
    const [refusal] = at < 0 ? [] : refusals.splice(at, 1)
    if (refusal) return refuse(refusal.code, 'Refused by the test', refusal.after)
    // These bodies carry files and are not JSON, so they have to be handled before the parse.
    // `bytes` is the length of the whole body, not of the file alone, and several names are joined
    // with commas.
    if (/^send(?:Photo|Document|MediaGroup)$/.test(method)) {
      const names = [...body.toString('latin1').matchAll(/filename="([^"]*)"/g)].map(([, name]) => name)
      files.push({ method, bytes: body.length, name: names.join(', ') })
      return answer({ message_id: nextMessage++, chat: { id: 42, type: 'private' } })
    }
    const params = JSON.parse(body.toString() || '{}') as Record<string, unknown> & { text?: string; offset?: number }
    if (method !== 'getUpdates') requests.push(params)
    // The rows are flattened into one list. No markup gives an empty list, so an edit without one
    // takes the buttons away.
    const keyboard = ((params.reply_markup as { inline_keyboard?: Sent['keyboard'][] })?.inline_keyboard ?? []).flat()
    switch (method) {
      case 'getMe':
        return answer({ id: 700100200, is_bot: true, first_name: 'Helper', username: 'ann_helper_bot' })
      case 'getUpdates': {
        const offset = params.offset ?? 0
        // Asking from an offset confirms everything below it: with 9000 and 9001 queued, an offset
        // of 9001 drops 9000.
        updates = updates.filter(({ update_id }) => Number(update_id) >= offset)
        // Two polls cannot wait at once: the older one gets a 409. This has to happen before the
        // new one is stored, since ending clears `waiting`.
        waiting?.end()
        const stop = () => {
          clearTimeout(timer)
          waiting = undefined
        }
        const tell = () => {
          stop()
          answer(updates)
        }
        // Answers almost at once if something is queued, otherwise after the timeout, given in
        // seconds, or as soon as `push` calls `answer`. The updates stay queued after the answer,
        // so one that gets lost can be fetched again.
        const timer = setTimeout(tell, updates.length ? 0 : Number(params.timeout ?? 0) * 1000)
        waiting = {
          answer: tell,
          end() {
            stop()
            refuse(409, 'Conflict: terminated by other getUpdates request')
          },
        }
        request.socket.once('close', () => clearTimeout(timer))
        return
      }
      case 'getWebhookInfo':
        return answer({ url: '', pending_update_count: updates.length })
      case 'sendRichMessage':
      case 'sendMessage': {
        if (method === 'sendRichMessage' && !takesRichMessages) return refuse(404, 'Not Found: method not found')
        const { markdown } = (params.rich_message ?? {}) as { readonly markdown?: string }
        const text = params.text ?? markdown ?? ''
        const message = {
          ...{ message_id: nextMessage++, chat_id: String(params.chat_id), text, keyboard },
          versions: [text],
        }
        // Checked before the message is stored, so a refused one is not shown. 4096 characters
        // still pass, 4097 do not.
        if (message.text.length > 4096) return refuse(400, 'Bad Request: message is too long')
        sent.push(message)
        return answer({ message_id: message.message_id, chat: { id: Number(params.chat_id), type: 'private' } })
      }
      case 'editMessageText':
      case 'editMessageReplyMarkup': {
        const message = sent.find(({ message_id }) => message_id === params.message_id)
        if (!message) return refuse(400, 'Bad Request: message to edit not found')
        // A call that changes just the buttons has no text and adds no version.
        if (params.text !== undefined) {
          message.text = params.text
          message.versions.push(params.text)
        }
        message.keyboard = keyboard
        return answer({ message_id: message.message_id, chat: { id: Number(params.chat_id), type: 'private' } })
      }
      case 'deleteMessage':
        sent.splice(
          sent.findIndex(({ message_id }) => message_id === params.message_id),
          1,
        )
        return answer(true)
      case 'setMessageReaction': {
        const [reaction] = params.reaction as { readonly emoji: string }[]
        // An empty list of reactions is kept as an empty string, which marks a reaction that was
        // taken back.
        reactions.set(Number(params.message_id), reaction?.emoji ?? '')
        return answer(true)
      }
      case 'getFile':
        return answer({ file_id: params.file_id, file_path: params.file_id })
      default:
        return answer(true)
    }
  }

  return {
    service,
    /** Messages of the bot, in their order. */
    sent,
    requests,
    files,
    reactions,
    /** Somebody writes to the bot. 42 is the user. Answers the message's id. */
    say(text: string, { from = 42, ...more }: { readonly from?: number } & Record<string, unknown> = {}): number {
      const message_id = nextMessage++
      const about = {
        message_id,
        date: Math.floor(Date.now() / 1000),
        from: userOf(from),
        chat: { id: from, type: 'private' },
      }
      // An empty text is left out altogether, for messages that consist of something else given in
      // `more`.
      push({ message: { ...about, ...(text && { text }), ...more } })
      return message_id
    },
    /** The last update comes once more, as after an answer that got lost. */
    repeatLast(): void {
      // The old number is dropped and `push` gives a new one, so the same message comes under a
      // fresh `update_id`, which the bot's offset does not filter out.
      const { update_id: _, ...last } = updates.at(-1) ?? lastUpdate
      push(last)
    },
    /** It can keep the bot waiting. */
    file(id: string, bytes: Buffer | Promise<Buffer>): void {
      contents.set(id, bytes)
    },
    /** Presses the button with this text, on the newest card that has it. */
    press(label: string, from = 42): void {
      const card = sent.findLast(({ keyboard }) => keyboard.some(({ text }) => text === label))
      const button = card?.keyboard.find(({ text }) => text === label)
      // Fails at once in the test, rather than sending a press without data.
      if (!card || !button) throw new Error(`no button ${label}`)
      const message = { message_id: card.message_id, date: 0, chat: { id: Number(card.chat_id), type: 'private' } }
      // `push` has not yet counted on, so the press has the same number as its update, such as
      // 9003 for both.
      push({ callback_query: { id: String(nextUpdate), from: userOf(from), data: button.callback_data, message } })
    },
    refuse(method: string, code: number, after?: number): void {
      refusals.push({ method, code, ...(after !== undefined && { after }) })
    },
    /** It is a newer one, which shows more than the few marks. */
    takeRichMessages(): void {
      takesRichMessages = true
    },
    /** Nothing gets through any more, or again. */
    cut(isOn: boolean): void {
      isCut = isOn
      // A poll that is already waiting passed the check for the cut earlier, so it is answered
      // now. The next one finds its connection destroyed.
      if (isOn) waiting?.answer()
    },
  }
}

/**
 * Joins the raw pieces before anything is decoded, so a character split between two of them stays
 * whole.
 */
async function read(request: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  for await (const chunk of request) chunks.push(chunk as Buffer)
  return Buffer.concat(chunks)
}

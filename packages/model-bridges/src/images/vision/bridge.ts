/*
 * Replaces the images in a user's message by descriptions from another model, when the settings
 * and the chosen model call for it. Each image is read from its path, turned into a data URL and
 * shown to the primary backend, then to the fallback if that fails. The outcome is all or nothing:
 * either a new message with every description, or applied: false, with a note if something failed.
 * Cancelling is the exception and is thrown to the caller.
 */
import { errorText } from '../../shared/answers'
import type { FetchFunction } from '../../types'
import { askVisionBackend, type VisionBackend } from './backend'
import { toDataUrl } from './dataUrl'
import { shouldBridgeVision, type VisionBackendRef, type VisionBridgeSettings } from './settings'

export type BridgedBlock =
  | { readonly type: 'text'; readonly text: string }
  | { readonly type: 'image'; readonly path: string }
  | { readonly type: string; readonly path: string }

export interface BridgedMessage {
  readonly type: 'user'
  readonly content: string | readonly BridgedBlock[]
}

export type VisionBridgeResult<M> =
  { readonly applied: true; readonly message: M } | { readonly applied: false; readonly note?: string }

export interface VisionBridgeOptions {
  /**
   * A function, so that a change of the settings takes effect without creating the bridge anew.
   */
  readonly settings: () => VisionBridgeSettings
  readonly supportsImageInput: (model: string) => boolean | undefined
  /** Fails for a model that can't be reached. */
  readonly resolveBackend: (ref: VisionBackendRef, sessionId: string) => Promise<VisionBackend>
  readonly fetch: FetchFunction
}

const PROMPT = `Describe this image for an assistant that cannot see it. Copy all readable text word for word, code and error messages above all. Then say what is shown, how it is laid out, and what stands out. Do not guess at what you cannot make out.`

/** Describes the images of a user's message in words, for models that see none. */
export function createVisionBridge({ settings, supportsImageInput, resolveBackend, fetch }: VisionBridgeOptions) {
  // The image is loaded before a backend is chosen, so an unreadable file fails at once and
  // doesn't use up the fallback.
  const describe = async (path: string, question: string, sessionId: string, signal?: AbortSignal) => {
    const image = await toDataUrl(path)
    const { primary, fallback } = settings()
    const prompt = question ? `${PROMPT}\n\nThe user's message with it:\n${question}` : PROMPT
    // What is thrown when neither reference is set; otherwise the failure of the last backend
    // tried takes its place.
    let failure: unknown = new Error('no vision model is chosen')
    for (const ref of [primary, fallback]) {
      if (!ref) continue
      try {
        return await askVisionBackend(await resolveBackend(ref, sessionId), prompt, image, { fetch, signal })
      } catch (error) {
        // An abort also lands here as an error. Without this check it would be taken for a failed
        // backend, and the fallback would be asked for nothing.
        signal?.throwIfAborted()
        failure = error
      }
    }
    throw failure
  }
  return async <M extends BridgedMessage>(
    message: M,
    { model, signal, sessionId }: { readonly model: string; readonly signal?: AbortSignal; readonly sessionId: string },
  ): Promise<VisionBridgeResult<M>> => {
    const { content } = message
    // Plain text and messages without images leave before the settings are read, and without a
    // note, since nothing went wrong.
    if (typeof content === 'string' || !content.some((block) => block.type === 'image')) return { applied: false }
    if (!shouldBridgeVision(settings(), model, supportsImageInput(model))) return { applied: false }
    // The texts of the whole message go along with each image, so that the description can address
    // what was asked.
    const question = content.flatMap((block) => ('text' in block ? [block.text] : [])).join('\n')
    try {
      // The images are described in parallel, while the results keep the order of the blocks. One
      // failure rejects them all, and the message is left undescribed.
      const blocks = await Promise.all(
        content.map(async (block, index) => {
          if (block.type !== 'image' || !('path' in block)) return block
          const description = await describe(block.path, question, sessionId, signal)
          return { type: 'text', text: `[Image ${index + 1}, described by another model]\n${description}` }
        }),
      )
      // A copy with new content; the caller's message is not changed.
      return { applied: true, message: { ...message, content: blocks } }
    } catch (error) {
      signal?.throwIfAborted()
      return { applied: false, note: errorText(error) }
    }
  }
}

import processorUrl from './pcm16k.worklet?worker&url'
import type { PcmChunk } from './pcmCutter'

const STALL_LIMIT_MS = 4_000
const STALL_CHECK_MS = 1_000
const FLUSH_LIMIT_MS = 500

export interface Microphone {
  /** Resolves when the last sound has come. From then on nothing listens any more. */
  close(): Promise<void>
}

interface MicrophoneOptions {
  /** Null is the system's own choice. */
  readonly deviceId: string | null
  readonly onChunk: (chunk: PcmChunk) => void
  /** It was unplugged, or gives no sound any more. */
  readonly onLost: () => void
}

let engine: Promise<AudioContext> | undefined
/** Recordings and their tones share the engine. It rests while there are none. */
let users = 0

/** What turns sound into pieces must be there before the sound, or the first word is lost. It hears nothing by itself. */
export function prepareMicrophone(): Promise<AudioContext> {
  engine ??= loadEngine().catch((failure: unknown) => {
    engine = undefined
    throw failure
  })
  return engine
}

async function loadEngine(): Promise<AudioContext> {
  const context = new AudioContext({ latencyHint: 'interactive' })
  await context.audioWorklet.addModule(processorUrl)
  await context.suspend()
  return context
}

/** Has the engine run until the answer is called. Without a click before, it begins only while a microphone is open. */
export function runEngine(context: AudioContext): () => Promise<void> {
  users++
  void context.resume()
  return async () => {
    if (--users === 0) await context.suspend()
  }
}

/** Opens the microphone for one recording. Opening it again takes so little time that it is never kept open. */
export async function openMicrophone(options: MicrophoneOptions): Promise<Microphone> {
  const context = await prepareMicrophone()
  const stream = await openStream(options.deviceId)
  try {
    return listen(context, stream, options)
  } catch (failure) {
    closeStream(stream)
    throw failure
  }
}

function listen(context: AudioContext, stream: MediaStream, { onChunk, onLost }: MicrophoneOptions): Microphone {
  const processor = new AudioWorkletNode(context, 'pcm16k-worklet', {
    numberOfOutputs: 0,
    processorOptions: { timeOriginMs: Date.now() - context.currentTime * 1000 },
  })
  let heardAt = Date.now()
  let noteFlushed = () => {}
  const flushed = new Promise<void>((resolve) => {
    noteFlushed = resolve
  })
  processor.port.onmessage = ({ data }: MessageEvent<PcmChunk | 'flushed'>) => {
    heardAt = Date.now()
    if (data === 'flushed') noteFlushed()
    else onChunk(data)
  }
  const source = context.createMediaStreamSource(stream)
  source.connect(processor)
  const watch = setInterval(() => Date.now() - heardAt > STALL_LIMIT_MS && onLost(), STALL_CHECK_MS)
  for (const track of stream.getTracks()) track.addEventListener('ended', onLost)
  const release = runEngine(context)
  return {
    async close() {
      clearInterval(watch)
      for (const track of stream.getTracks()) track.removeEventListener('ended', onLost)
      processor.port.postMessage('flush')
      await Promise.race([flushed, new Promise((resolve) => setTimeout(resolve, FLUSH_LIMIT_MS))])
      source.disconnect()
      closeStream(stream)
      await release()
    },
  }
}

function closeStream(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop()
}

async function openStream(deviceId: string | null): Promise<MediaStream> {
  const audio = { channelCount: 1, echoCancellation: true, noiseSuppression: true, autoGainControl: true }
  if (deviceId === null) return navigator.mediaDevices.getUserMedia({ audio })
  try {
    return await navigator.mediaDevices.getUserMedia({ audio: { ...audio, deviceId: { exact: deviceId } } })
  } catch (failure) {
    // The chosen one isn't connected right now, and another one will do.
    if ((failure as Error).name !== 'OverconstrainedError') throw failure
    return navigator.mediaDevices.getUserMedia({ audio })
  }
}

/*
 * Describes the two published models and keeps them in one folder. Nothing about the folder is
 * remembered between calls: whether the models are complete is read from the disk each time.
 * Names, sizes and hashes come from a table that the caller can replace, and all functions work
 * from that same table.
 */
import fs from 'node:fs'
import path from 'node:path'
import { download } from '../../foundation/download'
import { isGithubAsset } from '../../foundation/publishedProgram'
import type { VoiceModels } from './work'

interface PublishedModel {
  /** On this computer. */
  readonly name: string
  /** Below the project's releases. */
  readonly address: string
  readonly size: number
  readonly sha256: string
}

const PROJECT = 'k2-fsa/sherpa-onnx'

export const SPEAKER_MODELS: Readonly<Record<keyof VoiceModels, PublishedModel>> = {
  vad: {
    name: 'silero_vad.onnx',
    address: 'asr-models/silero_vad.onnx',
    size: 643_854,
    sha256: '9e2449e1087496d8d4caba907f23e0bd3f78d91fa552479bb9c23ac09cbb1fd6',
  },
  embedding: {
    name: '3dspeaker_campplus_zh_en_16k_advanced.onnx',
    address: 'speaker-recongition-models/3dspeaker_speech_campplus_sv_zh_en_16k-common_advanced.onnx',
    size: 28_281_164,
    sha256: 'aa3cfc16963a10586a9393f5035d6d6b57e98d358b347f80c2a30bf4f00ceba2',
  },
}

/** The models in their folder. */
export function createModelFolder(folder: string, models = SPEAKER_MODELS) {
  const all = Object.values(models)
  const fileOf = ({ name }: PublishedModel) => path.join(folder, name)
  return {
    files: (): VoiceModels => ({ vad: fileOf(models.vad), embedding: fileOf(models.embedding) }),
    size: all.reduce((sum, { size }) => sum + size, 0),
    // A missing file gives undefined instead of an error, and that equals no size. A file that was
    // cut short doesn't match either.
    isComplete: () => all.every((model) => fs.statSync(fileOf(model), { throwIfNoEntry: false })?.size === model.size),
    async fetch(
      fetch: typeof globalThis.fetch,
      signal: AbortSignal,
      onProgress: (downloaded: number) => void,
    ): Promise<void> {
      fs.mkdirSync(folder, { recursive: true })
      // Lets progress run over both models as one: 10,000 bytes into the second, 653,854 of
      // 28,925,018 are reported.
      let before = 0
      for (const model of all) {
        await download(
          {
            address: `https://github.com/${PROJECT}/releases/download/${model.address}`,
            isAllowed: (address) => isGithubAsset(address, PROJECT),
            ...{ file: fileOf(model), size: model.size, sha256: model.sha256 },
          },
          { fetch, signal, onProgress: (completed) => onProgress(before + completed) },
        )
        before += model.size
      }
    },
    // Deletes the folder with all that is in it, so nothing else may be kept there. With `force` a
    // missing folder is no error.
    remove: () => fs.rmSync(folder, { recursive: true, force: true }),
  }
}

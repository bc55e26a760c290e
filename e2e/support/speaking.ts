import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import type { SpeechServer } from '../../src/main/voice/testing/speechServer'
import { toneFile } from '../../src/main/voice/testing/tones'
import { browserProgram } from '../../src/shell/findBrowser'

/** The browser of the app, for whose microphone these words are spoken. It begins anew whenever it is opened. */
export async function speakingBrowser(home: string, words: readonly string[]): Promise<string> {
  const sound = path.join(home, 'words.wav')
  fs.writeFileSync(sound, toneFile(words, 44_100))
  const program = path.join(home, 'speaking-browser')
  const flags = `--use-fake-device-for-media-stream "--use-file-for-fake-audio-capture=${sound}%noloop"`
  fs.writeFileSync(program, `#!/bin/sh\nexec "${await browserProgram(process.env)}" ${flags} "$@"\n`, { mode: 0o755 })
  return program
}

/** As if the user had chosen this server in the settings. */
export async function listenWith(page: Page, { address }: Pick<SpeechServer, 'address'>): Promise<void> {
  await page.evaluate(async (websocketUrl) => {
    const { voiceInput } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    await voiceInput.chooseService({ service: 'custom-realtime-asr', customAsr: { websocketUrl, model: 'tones' } })
  }, address)
}

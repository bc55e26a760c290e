/*
 * Joins two browsers by a WebRTC data channel and returns a way to time bytes sent from the first
 * to the second. Offer and answer travel through this process, which takes the place of a
 * signalling server. Each page keeps its connection in a global, where later evaluate calls find
 * it. A transfer makes the receiver ready first, then sends, then waits until the receiver has
 * counted all the bytes.
 */
import { type Browser, chromium, type Page } from 'playwright-core'
import { browserProgram } from '../../src/shell/findBrowser'

// A data channel between two browsers with nothing around it: bytes that nobody reads, seals or stores.

const PART_BYTES = 256 * 1024
const AHEAD_BYTES = 8 * 1024 * 1024

/**
 * The channel is missing until it is created on one side or announced on the other, and received
 * until a transfer is prepared.
 */
interface Held {
  connection: RTCPeerConnection
  channel?: RTCDataChannel
  received?: Promise<void>
}

export async function openBareChannel() {
  const browsers: Browser[] = []
  const open = async (): Promise<Page> => {
    // Without this the browser puts mDNS names in place of its local addresses, and the other one
    // would have to resolve them.
    const args = ['--disable-features=WebRtcHideLocalIpsWithMdns']
    const browser = await chromium.launch({ executablePath: await browserProgram(process.env), args })
    browsers.push(browser)
    return browser.newPage()
  }
  const [from, to] = [await open(), await open()]
  // Without an offer it makes the channel and an offer, with one it makes the answer. The channel
  // has to exist before the local description is set, or the offer would have nothing to connect.
  const described = (page: Page, offer: string | null) =>
    page.evaluate(async (remote) => {
      const connection = new RTCPeerConnection()
      const held: Held = { connection }
      Object.assign(globalThis, { held })
      const keep = (channel: RTCDataChannel) => {
        channel.binaryType = 'arraybuffer'
        held.channel = channel
      }
      connection.ondatachannel = (event) => keep(event.channel)
      if (remote) await connection.setRemoteDescription({ type: 'offer', sdp: remote })
      else keep(connection.createDataChannel('bare'))
      await connection.setLocalDescription()
      // The description is handed over just once, so it has to hold all the candidates already.
      while (connection.iceGatheringState !== 'complete') await new Promise((resolve) => setTimeout(resolve, 10))
      return connection.localDescription?.sdp ?? ''
    }, offer)
  const answer = await described(to, await described(from, null))
  await from.evaluate(async (sdp) => {
    const { held } = globalThis as unknown as { held: Held }
    await held.connection.setRemoteDescription({ type: 'answer', sdp })
    while (held.channel?.readyState !== 'open') await new Promise((resolve) => setTimeout(resolve, 10))
  }, answer)
  return {
    /** How long so many bytes take, in ms. */
    async send(bytes: number): Promise<number> {
      await to.evaluate(async (total) => {
        const { held } = globalThis as unknown as { held: Held }
        // The sender's side may be open before this page has been told of the channel.
        while (!held.channel) await new Promise((resolve) => setTimeout(resolve, 10))
        const { channel } = held
        let left = total
        // Kept and not awaited: nothing is sent until this evaluate returns, so waiting for the
        // bytes here would never end.
        held.received = new Promise((resolve) => {
          channel.onmessage = ({ data }) => {
            left -= data.byteLength
            if (left <= 0) resolve()
          }
        })
      }, bytes)
      const started = performance.now()
      await from.evaluate(
        async ({ total, part, ahead }) => {
          const { channel } = (globalThis as unknown as { held: Held }).held
          if (!channel) throw new Error('no channel')
          channel.bufferedAmountLowThreshold = ahead / 2
          for (let left = total; left > 0; left -= part) {
            // Once more than 8 MiB wait to be sent, it pauses until 4 MiB or less are left. That
            // bounds the memory, at 8 MiB and one part, while the line never runs out of work.
            if (channel.bufferedAmount > ahead) {
              await new Promise((resolve) => {
                channel.onbufferedamountlow = resolve
              })
            }
            // The last part is what remains: 600 KiB go as 256, 256 and 88.
            channel.send(new Uint8Array(Math.min(left, part)))
          }
        },
        { total: bytes, part: PART_BYTES, ahead: AHEAD_BYTES },
      )
      await to.evaluate(() => (globalThis as unknown as { held: Held }).held.received)
      return performance.now() - started
    },
    async close(): Promise<void> {
      await Promise.all(browsers.map((browser) => browser.close()))
    },
  }
}

/*
 * Turns a captured device state into a tool answer of two parts, JSON text and an inline picture.
 * The picture is settled first, because its final size decides how many bytes the JSON may take.
 * The interface nodes then have their long texts cut, and if the JSON is still too big, nodes are
 * dropped from the end. A picture that can't be made smaller goes out as captured, so a failing
 * codec doesn't fail the call.
 */
import type { ImageCodec } from '@marnu/model-bridges/images/codec'
import type { DeviceState, UiNode } from '../../android/types'
import type { ToolResult } from '../framework'

const INLINE_IMAGE_BYTES = 300 * 1024
const SIDES = [1600, 1280, 1024]
const QUALITIES = [80, 65, 50]
const MAX_NODE_TEXT = 300
/** Agents refuse longer answers, and a picture counts as well. */
const STATE_BYTES = 40 * 1024
const STATE_BYTES_BESIDE_LARGE_IMAGE = 20 * 1024
const TEXT_FIELDS = ['text', 'content_desc', 'resource_id', 'class_name', 'package'] as const

/** What a device shows, as text and picture, short enough for every agent. */
export async function stateResult(
  state: DeviceState,
  loadCodec: () => Promise<ImageCodec | undefined>,
): Promise<ToolResult> {
  const image = await compressInlineScreenshot(state, loadCodec)
  // Base64 spends four characters on three bytes, so three quarters of the length gives the size
  // without decoding. 409,600 characters make 307,200 bytes, which is exactly the limit and
  // doesn't count as large.
  const isLarge = image.data.length * 0.75 > INLINE_IMAGE_BYTES
  const payload = buildBoundedStatePayload(state, isLarge ? STATE_BYTES_BESIDE_LARGE_IMAGE : STATE_BYTES)
  return {
    content: [
      { type: 'text', text: JSON.stringify(payload) },
      { type: 'image', ...image },
    ],
  }
}

interface InlineImage {
  readonly data: string
  readonly mimeType: string
}

export async function compressInlineScreenshot(
  { screenshot_base64: data, screenshot_mime_type: mimeType }: DeviceState,
  loadCodec: () => Promise<ImageCodec | undefined>,
): Promise<InlineImage> {
  const captured = Buffer.from(data, 'base64')
  const asCaptured = { data, mimeType }
  if (captured.length <= INLINE_IMAGE_BYTES) return asCaptured
  try {
    const codec = await loadCodec()
    let smallest: Awaited<ReturnType<ImageCodec['encode']>>
    // From the longest edge down, so the first result that fits is also the sharpest. Without a
    // codec the loop finds nothing and the captured picture is returned.
    for (const maxEdge of SIDES) {
      const encoded = await codec?.encode(captured, { maxEdge, qualities: QUALITIES, hardCap: INLINE_IMAGE_BYTES })
      // Kept even when over the limit, for the case that no edge length gets below it.
      if (encoded && (!smallest || encoded.data.length < smallest.data.length)) smallest = encoded
      if (encoded && encoded.data.length <= INLINE_IMAGE_BYTES) break
    }
    return smallest ? { data: smallest.data.toString('base64'), mimeType: smallest.mediaType } : asCaptured
  } catch {
    return asCaptured // larger than it could be, and still right
  }
}

/** With as many of the things on the screen as fit, the first ones first. */
export function buildBoundedStatePayload(state: DeviceState, maxBytes: number) {
  const compacted = state.nodes.map(compactUiNode)
  const nodes = compacted.map(({ node }) => node)
  const isShortened = state.nodes_truncated || compacted.some(({ isTruncated }) => isTruncated)
  const whole = buildStatePayload(state, nodes, isShortened)
  const fits = (payload: object) => Buffer.byteLength(JSON.stringify(payload)) <= maxBytes
  if (fits(whole)) return whole
  // Halves the range between a count that is kept and one known to be too many; all nodes together
  // have just failed. With 10 nodes of which 6 fit, it tries 5 (fits), 7 (doesn't) and 6 (fits),
  // then stops at 6.
  let [most, tooMany] = [0, nodes.length]
  while (tooMany - most > 1) {
    const middle = Math.floor((most + tooMany) / 2)
    if (fits(buildStatePayload(state, nodes.slice(0, middle), true))) most = middle
    else tooMany = middle
  }
  return buildStatePayload(state, nodes.slice(0, most), true)
}

function buildStatePayload(state: DeviceState, nodes: readonly UiNode[], isTruncated: boolean) {
  const { device_serial, screen, current_app, screenshot_file_path, raw_ui_dump_file_path, ui_dump_error } = state
  return {
    ok: true,
    data: {
      ...{ device_serial, screen, current_app, screenshot_file_path, nodes },
      ...(isTruncated && { nodes_truncated: true }),
      ...(raw_ui_dump_file_path && { raw_ui_dump_file_path }),
      ...(ui_dump_error && { ui_dump_error }),
    },
  }
}

function compactUiNode(given: UiNode): { readonly node: UiNode; readonly isTruncated: boolean } {
  // A field that is missing counts as length 0 and is left alone.
  const long = TEXT_FIELDS.filter((name) => (given[name]?.length ?? 0) > MAX_NODE_TEXT)
  const shortened = long.map((name) => [name, given[name]?.slice(0, MAX_NODE_TEXT)])
  return { node: { ...given, ...Object.fromEntries(shortened) }, isTruncated: long.length > 0 }
}

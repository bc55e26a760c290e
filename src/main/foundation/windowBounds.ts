import type { Rectangle } from '../../shell/types'

const SMALLEST = { width: 400, height: 300 }

/** Where a window stood, from whatever was stored. */
export function parseBounds(value: unknown): Rectangle | null {
  const { x, y, width, height } = (value ?? {}) as Record<string, unknown>
  if (![x, y, width, height].every(Number.isFinite)) return null
  const bounds = { x, y, width, height } as Rectangle
  return bounds.width >= SMALLEST.width && bounds.height >= SMALLEST.height ? bounds : null
}

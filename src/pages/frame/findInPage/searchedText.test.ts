/*
 * Checks which mixes of clip, size and position count as text that only a screen reader gets.
 */
import { expect, test } from 'vitest'
import { isVisuallyClipped } from './searchedText'

/**
 * Clipped by its clip path alone: `auto` isn't a zero rect, so size and position decide.
 */
const tiny = { clip: 'auto', clipPath: 'inset(50%)', width: '1px', height: '1px', position: 'absolute' }

test.each([
  [tiny, true],
  [{ ...tiny, clipPath: 'none' }, false],
  [{ ...tiny, position: 'static' }, false],
  [{ ...tiny, width: '40px' }, false],
  [{ ...tiny, width: 'auto' }, false],
  [{ ...tiny, clipPath: 'none', clip: 'rect(0px, 0px, 0px, 0px)' }, true],
  [{ ...tiny, clipPath: 'none', clip: 'RECT(0 0 0 0)' }, true],
  [{ ...tiny, clipPath: 'none', clip: 'rect(0px, 9px, 9px, 0px)' }, false],
])('%j is only for screen readers: %s', (style, isClipped) => expect(isVisuallyClipped(style)).toBe(isClipped))

/** In pixels. What is taller scrolls within the card. */
export const GHOST_CARD_HEIGHT = { min: 32, standard: 160, max: 640 } as const

/** A plug-in's own view of a call of its tools, or of an answer. Its HTML is clean: it runs nothing and loads nothing. */
export interface GhostCard {
  /** `ghostCardId` of where it stands. */
  readonly id: string
  readonly ghostKey: string
  readonly ghostName: string
  readonly sessionId: string
  readonly html: string
  /** The same with its animations, which live as long as the page. */
  readonly animatedHtml?: string
  readonly height: number
}

/** Where a card stands: below the call or the answer with this id. Agents count their calls anew in each session. */
export const ghostCardId = (sessionId: string, placeId: string): string => `${sessionId}:${placeId}`

export const limitCardHeight = (height: unknown): number =>
  typeof height === 'number' && Number.isFinite(height)
    ? Math.min(GHOST_CARD_HEIGHT.max, Math.max(GHOST_CARD_HEIGHT.min, Math.round(height)))
    : GHOST_CARD_HEIGHT.standard

/*
 * Turns a manifest into the list of capabilities it declares, by running one test per slot over
 * it.
 */
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'

/** What a manifest can declare, in the order in which it is shown. A switch counts only when it is on. */
const SLOTS = {
  mainView: ({ mainView }) => mainView,
  panel: ({ panel }) => panel,
  settingsUi: ({ settingsHtml }) => settingsHtml,
  // Listed for every manifest, whatever it declares.
  code: () => true,
  slotMarnu: ({ marnu }) => marnu,
  slotAgent: ({ agent }) => agent,
  slotNode: ({ node }) => node,
  // Tested for being there and not for its content: an empty array is truthy and counts.
  slotTool: ({ tools }) => tools,
  slotSubscribe: ({ subscribe }) => subscribe,
  slotCard: ({ card }) => card,
  slotNetwork: ({ network }) => network,
  // Must be exactly true, so a value such as 'yes' doesn't count.
  slotNotify: ({ notify }) => notify === true,
  slotBadge: ({ badge }) => badge === true,
  slotConfirm: ({ confirm }) => confirm === true,
  slotFs: ({ fs }) => fs === true,
  slotLibrary: ({ library }) => library === true,
  slotSkill: ({ skill }) => skill,
  slotWorkspace: ({ workspace }) => workspace === true,
} as const satisfies Readonly<Record<string, (manifest: GhostManifest) => unknown>>

export type CapabilitySlot = keyof typeof SLOTS

/**
 * Object.keys gives these names in the order they are written, so moving an entry in SLOTS moves
 * it on the screen.
 */
export const listCapabilitySlots = (manifest: GhostManifest): readonly CapabilitySlot[] =>
  (Object.keys(SLOTS) as CapabilitySlot[]).filter((slot) => Boolean(SLOTS[slot](manifest)))

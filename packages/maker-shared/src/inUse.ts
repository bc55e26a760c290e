/** What the app can do beside its conversations. The window shows a thing once it is in use; until then one door leads to it. */
export const AREAS = [
  'schedules',
  'plugins',
  'account',
  'computer',
  'hosts',
  'chats',
  'voice',
  'sharing',
  'memory',
] as const
export type Area = (typeof AREAS)[number]

export type InUse = Readonly<Record<Area, boolean>>

import type { TextKey } from './texts'

/** What the user reads of the skills that come with the app. Agents read the English of their files. */
const TEXTS: Readonly<Record<string, TextKey>> = {
  'earlier-sessions': 'skills.shipped.earlier-sessions',
  'images-and-videos': 'skills.shipped.images-and-videos',
  'office-documents': 'skills.shipped.office-documents',
  'scheduled-work': 'skills.shipped.scheduled-work',
}

export const shippedSkillText = (name: string): TextKey | undefined => TEXTS[name]

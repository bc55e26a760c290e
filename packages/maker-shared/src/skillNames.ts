import { toSlug } from './slugs'

/** What all agents take for the name of a skill: small letters, digits and single hyphens between them. */
export const isSkillName = (name: string): boolean => name.length <= 64 && /^[a-z0-9]+(?:-[a-z0-9]+)*$/.test(name)

/** The nearest name that they take; empty when nothing of it can stay. */
export const toSkillName = (text: string): string => toSlug(text)

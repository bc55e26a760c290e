/*
 * Draws a plug-in's icon at a given size, and falls back to a sign for its category when there is
 * no picture or it can't be loaded.
 */
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import { CalendarDays, CodeXml, Image, type LucideIcon, MessagesSquare, Puzzle, Search, Workflow } from 'lucide-react'
import { useState } from 'react'
import { classNames } from '../../ui/classNames'
import styles from './PluginIcon.module.css'
import { type PluginCategory, pluginCategory } from './pluginCategory'

/**
 * The record type demands a sign for each category, so a new one without a sign doesn't compile.
 */
const SIGNS: Readonly<Record<PluginCategory, LucideIcon>> = {
  ...{ diagram: Workflow, media: Image, search: Search, communication: MessagesSquare, code: CodeXml },
  ...{ calendar: CalendarDays, generic: Puzzle },
}

interface PluginIconProps {
  readonly manifest: Pick<GhostManifest, 'id' | 'name'>
  readonly iconDataUrl?: string | undefined
  readonly size?: number
}

/** Its own picture, or a sign for what it is about. */
export function PluginIcon({ manifest, iconDataUrl, size = 32 }: PluginIconProps) {
  // Holds the address that failed rather than a flag, so a different picture still gets its try.
  const [failed, setFailed] = useState<string>()
  const Sign = SIGNS[pluginCategory(manifest)]
  const box = { width: size, height: size }
  if (iconDataUrl && iconDataUrl !== failed) {
    return (
      <img
        src={iconDataUrl}
        alt=""
        draggable={false}
        referrerPolicy="no-referrer"
        className={styles.icon}
        style={box}
        onError={() => setFailed(iconDataUrl)}
      />
    )
  }
  // Above 20 pixels the sign takes half the box: 16 in one of 32. A box of 16 is filled entirely.
  return (
    <span aria-hidden className={classNames(styles.icon, size > 20 && styles.sign)} style={box}>
      <Sign size={size > 20 ? size / 2 : size} />
    </span>
  )
}

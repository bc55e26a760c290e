/*
 * Lists a plug-in's tools as chips, each opening a popover with its description. Long lists start
 * folded, but every chip is rendered even then: folding only sets an attribute for the styles, and
 * the button below flips it. With no tools the section is left out, title included.
 */
import type { GhostTool } from '@marnu/maker-shared/ghosts/manifest'
import { Popover } from 'radix-ui'
import { useState } from 'react'
import { visibleText } from '../../common/visibleText'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import styles from './plugins.module.css'

/** More stand folded at first. */
const SHOWN_TOOLS = 6

/** What agents can call. */
export function ToolsSection({ tools }: { readonly tools: readonly GhostTool[] }) {
  const t = useText()
  const [isOpen, setOpen] = useState(false)
  if (!tools.length) return null
  // Six tools stand open without a button; the seventh brings both the folding and the button.
  const isFoldable = tools.length > SHOWN_TOOLS
  // React would write a false data attribute out as "false", which a selector for the bare
  // attribute still matches. Undefined leaves it out.
  return (
    <section aria-labelledby="ghost-tools-title" className={styles.titled}>
      <h3 id="ghost-tools-title">{t('settings.ghosts.detail.toolsTitle')}</h3>
      <div className={styles.tools} data-folded={(isFoldable && !isOpen) || undefined}>
        {tools.map((tool) => (
          <ToolChip key={tool.name} tool={tool} />
        ))}
      </div>
      {isFoldable && (
        <Button size="small" variant="quiet" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {t(isOpen ? 'settings.ghosts.detail.collapseTools' : 'settings.ghosts.detail.viewAllTools')}
        </Button>
      )}
    </section>
  )
}

/**
 * An empty description counts as none and gets the fallback text, so the popover isn't left blank.
 */
function ToolChip({ tool: { name, description } }: { readonly tool: GhostTool }) {
  const t = useText()
  return (
    <Popover.Root>
      <Popover.Trigger className={styles.tool} aria-label={t('settings.ghosts.detail.openTool', { name })}>
        {name}
      </Popover.Trigger>
      <Popover.Portal>
        <Popover.Content align="start" sideOffset={8} collisionPadding={12} className={styles.toolText} data-selectable>
          {description ? visibleText(description) : t('settings.ghosts.detail.noToolDescription')}
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  )
}

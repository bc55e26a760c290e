import { X } from 'lucide-react'
import { Dialog as Radix } from 'radix-ui'
import { type ReactNode, useState } from 'react'
import { useText } from '../texts'
import styles from './Dialog.module.css'
import { IconButton } from './IconButton'
import { MoreBelow } from './MoreBelow'
import { ReadingEndContext } from './ReadingEnd'
import { type DialogExit, keepFocus } from './useDialogExit'
import type { Reading } from './useReading'

/** The second click of a double click would close what the first has opened. */
const DOUBLE_CLICK_MS = 500

export interface DialogProps {
  readonly exit: DialogExit
  readonly title: ReactNode
  readonly description?: ReactNode
  readonly children?: ReactNode
  /** The buttons at the bottom, the main one last. */
  readonly actions?: ReactNode
  readonly width?: number
  /** The user decides about what stands in it, and has to see it to its end. */
  readonly reading?: Reading
  /** Runs after Escape, the close button or a click outside have closed the dialog. */
  readonly onDismissed: () => void
}

/** A dialog that is mounted to be shown; its owner unmounts it when it has closed. */
export function Dialog(props: DialogProps) {
  const { exit, title, description, children, actions, width = 440, reading, onDismissed } = props
  const t = useText()
  const [openedAt] = useState(() => performance.now())
  return (
    <Radix.Root open={exit.open} onOpenChange={(open) => !open && exit.close(onDismissed)}>
      <Radix.Portal>
        <Radix.Overlay className={styles.overlay} onMouseDown={keepFocus}>
          <Radix.Content
            data-blocks-shortcuts
            className={styles.dialog}
            style={{ width }}
            onOpenAutoFocus={exit.onOpenAutoFocus}
            onCloseAutoFocus={exit.onCloseAutoFocus}
            onPointerDownOutside={(event) => {
              if (event.detail.originalEvent.timeStamp - openedAt < DOUBLE_CLICK_MS) event.preventDefault()
            }}
            {...(description ? {} : { 'aria-describedby': undefined })}
          >
            <Radix.Title className={styles.title}>{title}</Radix.Title>
            {description && <Radix.Description className={styles.description}>{description}</Radix.Description>}
            {children && (
              <div className={styles.body}>
                <ReadingEndContext value={reading?.end}>{children}</ReadingEndContext>
                {reading && <div ref={reading.end} className={styles.end} />}
              </div>
            )}
            {reading && <MoreBelow reading={reading} className={styles.moreBelow} />}
            {actions && <footer className={styles.actions}>{actions}</footer>}
            {/* The last in the order of the keyboard: the focus begins with what the dialog is about. */}
            <Radix.Close asChild>
              <IconButton className={styles.close} label={t('ui.close')} icon={<X size={16} />} />
            </Radix.Close>
          </Radix.Content>
        </Radix.Overlay>
      </Radix.Portal>
    </Radix.Root>
  )
}

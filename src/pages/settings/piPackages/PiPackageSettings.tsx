/*
 * Puts together the page for pi packages: the form for adding, the list and the dialog with the
 * contents of one package. The host owns the list and announces its changes; the page holds just
 * the package whose dialog is open. A package that was added or updated takes the same path, which
 * either opens the dialog for approval or shows a notice. Much of the remaining work is keeping
 * the keyboard focus when rows and buttons disappear.
 */
import type { PiPackage } from '@marnu/maker-shared/channels'
import { Package } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { EmptyState } from '../../ui/EmptyState'
import { notices } from '../../ui/notices'
import { SettingGroup } from '../../ui/SettingRow'
import { focusNear } from '../focusNear'
import { AddPackage } from './AddPackage'
import { PackageDialog } from './PackageDialog'
import { PackageRow } from './PackageRow'
import styles from './piPackages.module.css'

/** The packages that the user adds to pi. What one brings along is shown before it may run. */
export function PiPackageSettings() {
  const t = useText()
  const { answer: packages, failure, read } = useHostAnswer(hostBridge.piPackages.list, hostBridge.piPackages.onChanged)
  // Keeps the package as it was when opened and does not look it up in the list. A new list
  // therefore does not swap the contents under the user's eyes.
  const [shown, setShown] = useState<PiPackage | null>(null)
  const list = useRef<HTMLDivElement>(null)
  const lastShown = useRef<string>(undefined)

  // The button that opened the dialog is gone once the package is approved.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it goes with the next list.
  useEffect(() => {
    // Remembered while the dialog is open, because `shown` is already null when the id is needed.
    if (shown) lastShown.current = shown.id
    else if (lastShown.current && document.activeElement === document.body) {
      // The menu button is there in every state of the row, unlike the review button. If the row
      // is gone, nothing gets the focus.
      list.current?.querySelector<HTMLElement>(`[data-package-menu="${lastShown.current}"]`)?.focus()
      // Forgotten after one attempt, so that later lists do not pull the focus back to this row.
      lastShown.current = undefined
    }
  }, [shown, packages])

  /** An approval can outlast its dialog: by then there is none, or that of another package. */
  const replaceShown = (id: string, next: PiPackage | null) => setShown((open) => (open?.id === id ? next : open))
  const onFetched = (found: PiPackage, done: string) => {
    // When an approval is due, the dialog takes the place of the message, which is then not shown
    // at all.
    if (found.approval === 'needed' || found.approval === 'changed') setShown(found)
    else notices.success(done)
  }
  // The empty state waits for a list that is known and has no entries, so it appears neither while
  // loading nor beside a failure. The dialog has the id as its key: another package starts with
  // fresh state, while newer contents of the same one keep the error that led to them.
  return (
    <>
      <p className={styles.intro}>{t('settings.piPackages.intro')}</p>
      <AddPackage onAdded={(found) => onFetched(found, t('settings.piPackages.added', { name: found.name }))} />
      {failure && (
        <div role="alert">
          <EmptyState
            compact
            title={t('settings.piPackages.notRead')}
            text={failure}
            actions={<Button onClick={() => void read()}>{t('settings.piPackages.again')}</Button>}
          />
        </div>
      )}
      {packages?.length === 0 && !failure && (
        <EmptyState
          icon={<Package size={28} />}
          title={t('settings.piPackages.empty')}
          text={t('settings.piPackages.emptyText')}
        />
      )}
      {packages && packages.length > 0 && (
        <div ref={list}>
          <SettingGroup title={t('settings.piPackages.list')}>
            {packages.map((found, place) => (
              <PackageRow
                key={found.id}
                found={found}
                onShow={() => setShown(found)}
                onFetched={onFetched}
                onRemoved={() => focusNear(list.current, '[data-package-menu]', place)}
              />
            ))}
          </SettingGroup>
        </div>
      )}
      {shown && (
        <PackageDialog
          key={shown.id}
          found={shown}
          onChanged={(found) => replaceShown(found.id, found)}
          onClosed={() => replaceShown(shown.id, null)}
        />
      )}
    </>
  )
}

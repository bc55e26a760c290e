/*
 * Shows what is stored for one plug-in and lets the user replace it, prefer one login over
 * another, or remove one. The answer of useGhostSetup supplies both the items and the revision, so
 * each form opened from here is submitted against the state that was drawn. Choosing and removing
 * go straight to the host without a revision. Neither edits the list here: what is shown changes
 * only with a new answer from the hook.
 */
import type { GhostSetupItem, KeptGhostLogin } from '@marnu/maker-shared/ghosts/setup'
import { X } from 'lucide-react'
import { useState } from 'react'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { IconButton } from '../../ui/IconButton'
import { tellFailure } from '../tellFailure'
import { visibleText } from '../visibleText'
import styles from './ghostSetup.module.css'
import { SetupItem } from './SetupItem'
import { useGhostSetup } from './useGhostSetup'

/** All keys, logins and connections of a plug-in: what the user has given, and what he can. Nothing for one without any. */
export function GhostKeys({ ghostKey }: { readonly ghostKey: string }) {
  const { answer, failure } = useGhostSetup(ghostKey)
  if (failure) return <p className={styles.fault}>{failure}</p>
  // Covers two cases at once: no answer yet, and an answer with 0 items. Neither leaves an empty
  // frame on the page.
  if (!answer?.items.length) return null
  const { revision, reauthSuggest } = answer.assessment
  return (
    <div className={styles.items}>
      {answer.items.map((item) => (
        <KeptItem
          key={item.ref}
          {...{ ghostKey, revision, item }}
          missesRights={reauthSuggest?.item.ref === item.ref}
        />
      ))}
    </div>
  )
}

interface KeptItemProps {
  readonly ghostKey: string
  readonly revision: number
  readonly item: GhostSetupItem
  readonly missesRights: boolean
}

function KeptItem({ ghostKey, revision, item, missesRights }: KeptItemProps) {
  const t = useText()
  const [isOpen, setOpen] = useState(false)
  const { ref, kept = [], label, state, actions } = item
  // With nothing kept and nothing satisfied there is no list to show, so the form stands open at
  // once, without the change button. An item that is satisfied with kept = [] still gets the
  // section below. This return has to stay after the hooks, because an item can move from one case
  // to the other while it is mounted.
  if (!kept.length && state !== 'satisfied') return <SetupItem {...{ ghostKey, revision, item }} />
  return (
    <section className={styles.item} aria-label={visibleText(label)}>
      <h3 className={styles.label}>{visibleText(label)}</h3>
      {kept.length > 0 && (
        <ul className={styles.kept} aria-label={t('chat.pluginSetup.given')}>
          {kept.map((login) => (
            <KeptLogin key={login.id ?? ''} {...{ ghostKey, login }} reference={ref} isAlone={kept.length === 1} />
          ))}
        </ul>
      )}
      {missesRights && <p className={styles.fault}>{t('chat.pluginSetup.missesRights')}</p>}
      {actions.length > 0 && (
        <Button size="small" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {t('chat.pluginSetup.change')}
        </Button>
      )}
      {isOpen && <SetupItem {...{ ghostKey, revision, item }} onDone={() => setOpen(false)} />}
    </section>
  )
}

interface KeptLoginProps {
  readonly ghostKey: string
  readonly reference: string
  readonly login: KeptGhostLogin
  /**
   * A single login leaves nothing to choose between, so it gets neither the mark of the usual one
   * nor the button to make it so. With two, the usual one has the mark and the other, if it has an
   * id, the button.
   */
  readonly isAlone: boolean
}

function KeptLogin({ ghostKey, reference, login, isAlone }: KeptLoginProps) {
  const t = useText()
  const { id, name, avatarDataUrl, isUsual, isExpired } = login
  // A login without an id counts as a key: its name is then put into the key text as the tail, or
  // a text without any tail stands in when there is no name.
  const shown = id ? visibleText(name ?? t('chat.pluginSetup.unnamed')) : keyName()
  function keyName(): string {
    return name ? t('chat.pluginSetup.key', { tail: visibleText(name) }) : t('chat.pluginSetup.keyHidden')
  }
  return (
    <li>
      {avatarDataUrl && <img src={avatarDataUrl} alt="" />}
      <span className={styles.keptName}>{shown}</span>
      {isExpired && <span className={styles.fault}>{t('chat.pluginSetup.runOut')}</span>}
      {!isAlone && isUsual && <span className={styles.note}>{t('chat.pluginSetup.usual')}</span>}
      {!isAlone && !isUsual && id && (
        <Button
          size="small"
          variant="quiet"
          onClick={() => void tellFailure(() => hostBridge.ghostSetup.setUsual(ghostKey, reference, id))}
        >
          {t('chat.pluginSetup.use')}
        </Button>
      )}
      <IconButton
        label={t('chat.pluginSetup.removeNamed', { name: shown })}
        icon={<X size={15} />}
        onClick={() => void tellFailure(() => hostBridge.ghostSetup.remove(ghostKey, reference, id))}
      />
    </li>
  )
}

/*
 * Turns the actions of one item into controls, in their given order: a form for an action with
 * fields, a sign-in for oauth_connect, and a button to a settings page for the rest. The revision
 * and onDone pass through unchanged to the form and the sign-in, which do the talking to the host.
 */
import type { GhostSetupItem } from '@marnu/maker-shared/ghosts/setup'
import { ExternalLink } from 'lucide-react'
import { useNavigate } from 'react-router'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { openOutside } from '../linkOpening'
import { settingsPath } from '../settingsPath'
import { visibleText } from '../visibleText'
import styles from './ghostSetup.module.css'
import { isAlone, SetupForm } from './SetupForm'
import { SignIn } from './SignIn'

interface SetupItemProps {
  readonly ghostKey: string
  readonly revision: number
  readonly item: GhostSetupItem
  /** The first of what is asked for. */
  readonly isMain?: boolean
  /** The user has given it. */
  readonly onDone?: () => void
}

/** One thing that a plug-in needs, with what the user can do about it. */
export function SetupItem({ ghostKey, revision, item, isMain = false, onDone }: SetupItemProps) {
  const t = useText()
  const navigate = useNavigate()
  const { label, description, link, state, actions } = item
  // One action with a single field is enough to drop the heading and description, since SetupForm
  // shows the description at that field and they would stand there twice.
  const isNamed = !actions.some(isAlone)
  const whereFrom = link && (
    <Button variant="quiet" icon={<ExternalLink size={14} />} onClick={() => void openOutside(link)}>
      {t('chat.pluginSetup.where')}
    </Button>
  )
  return (
    <div className={styles.item}>
      {isNamed && <h3 className={styles.label}>{visibleText(label)}</h3>}
      {isNamed && description && <p className={styles.description}>{visibleText(description)}</p>}
      {state === 'expired' && <p className={styles.fault}>{t('chat.pluginSetup.expired')}</p>}
      {actions.map((action, index) => {
        const isFirst = index === 0
        // Shared by forms and sign-ins. Only index 0 can be primary or carry the link, so three
        // actions don't repeat either.
        const about = { ghostKey, revision, onDone, isMain: isMain && isFirst, children: isFirst && whereFrom }
        if ('fields' in action) return <SetupForm key={action.id} {...about} item={item} action={action} />
        if (action.kind === 'oauth_connect') {
          return <SignIn key={action.id} {...about} state={state} actionId={action.id} />
        }
        // Whatever kind is left by now gets a button: open_client_settings leads to 'providers',
        // and every other kind, a new one included, to 'ghosts'.
        const isOfModels = action.kind === 'open_client_settings'
        return (
          <Button key={action.id} onClick={() => void navigate(settingsPath(isOfModels ? 'providers' : 'ghosts'))}>
            {t(isOfModels ? 'chat.pluginSetup.openModels' : 'chat.pluginSetup.openPlugin')}
          </Button>
        )
      })}
      {!actions.length && <p className={styles.description}>{t('chat.pluginSetup.nothing')}</p>}
    </div>
  )
}

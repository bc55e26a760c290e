/*
 * Leads the user through the setup of a plug-in, one group of items at a time. useGhostSetup
 * delivers the current assessment, nextSetupGroup picks the group to show, and its items are
 * offered as alternatives with the first as the main one. When a new assessment brings another
 * group, the card shows that one and may move the focus into it. The only answer sent from here is
 * a refusal.
 */
import { nextSetupGroup } from '@marnu/maker-shared/ghosts/setup'
import type { PluginSetupRequest } from '@marnu/maker-shared/interactions'
import { KeyRound } from 'lucide-react'
import { Fragment, useEffect, useId, useRef } from 'react'
import { SetupItem } from '../../common/ghostSetup/SetupItem'
import { useGhostSetup } from '../../common/ghostSetup/useGhostSetup'
import { visibleText } from '../../common/visibleText'
import { useText } from '../../texts'
import { AnswerButton } from './AnswerButton'
import styles from './interactions.module.css'
import { type RequestCardProps, useAnswer } from './useAnswer'

/**
 * The draft is left out, as the card has no text of its own to keep.
 */
type PluginSetupCardProps = Pick<RequestCardProps<PluginSetupRequest>, 'request' | 'answer'>

/** Keys and logins that a plug-in needs, one after the other. The host ends the question when it has all. */
export function PluginSetupCard({ request: { requestId, ghostKey, ghostName }, answer }: PluginSetupCardProps) {
  const t = useText()
  const titleId = useId()
  const [send, isSending] = useAnswer(answer)
  const { answer: setup, failure } = useGhostSetup(ghostKey, requestId)
  // Falls back to no items both while the setup is loading and when no group is left. The messages
  // below tell the two apart by whether setup is there.
  const { id: groupId, items = [] } = (setup && nextSetupGroup(setup.assessment)) ?? {}
  const place = useFocusOfNext(groupId)
  const name = visibleText(ghostName)
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset has a look of its own
    <div ref={place} className={styles.card} role="group" aria-labelledby={titleId}>
      <h2 id={titleId} className={styles.title}>
        <KeyRound size={15} />
        <span>{t('chat.pluginSetup.title', { name })}</span>
      </h2>
      <p className={styles.hint}>{t('chat.pluginSetup.private')}</p>
      <div className={styles.setup}>
        {failure && <p className={styles.warning}>{failure}</p>}
        {!setup && !failure && <p role="status">{t('chat.pluginSetup.loading')}</p>}
        {setup && !items.length && <p role="status">{t('chat.pluginSetup.done', { name })}</p>}
        {items.map((item, index) => (
          <Fragment key={item.ref}>
            {index > 0 && <p className={styles.otherwise}>{t('chat.pluginSetup.or')}</p>}
            <SetupItem
              ghostKey={ghostKey}
              revision={setup?.assessment.revision ?? 0}
              item={item}
              isMain={index === 0}
            />
          </Fragment>
        ))}
      </div>
      <div className={styles.actions}>
        <AnswerButton
          answer="deny"
          variant="quiet"
          busy={isSending}
          onClick={() => void send({ kind: 'plugin_setup', behavior: 'deny' })}
        >
          {t('chat.pluginSetup.refuse')}
        </AnswerButton>
      </div>
    </div>
  )
}

/** With a form that is done goes its focus, and the next one gets it. */
function useFocusOfNext(groupId: string | undefined) {
  const place = useRef<HTMLDivElement>(null)
  const former = useRef<string>(undefined)
  // Example: from undefined to "a" nothing happens, so the first form does not take the focus by
  // itself. From "a" to "b" the first input in the card gets it, and from "b" to undefined there
  // is no form to go to.
  useEffect(() => {
    const isNext = former.current !== undefined && groupId !== undefined && former.current !== groupId
    former.current = groupId
    // The browser falls back to the body when the focused element is removed. If the user has
    // moved on to another field, that one is focused instead and keeps the focus.
    if (isNext && document.activeElement === document.body) place.current?.querySelector('input')?.focus()
  }, [groupId])
  return place
}

/*
 * Connects the composer box with one session: it supplies the box with settings, placeholder and
 * controls, and carries what the user writes to the host. Settings come from the stored row with
 * unconfirmed changes laid over it, and both the controls and the next message use them. On
 * sending, attachments are brought to the session first, then the draft is told that it leaves,
 * then the input goes to the store. Escape leads back to the box or stops the agent. Guests get
 * neither the controls for model and permissions nor commands.
 */
import { fromStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import type { SessionSettingsPatch } from '@marnu/maker-shared/channels'
import { isUsersOwn } from '@marnu/maker-shared/references/messageSource'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { adviceFor } from '@marnu/maker-shared/turnFailures'
import { type RefObject, startTransition, useEffect, useMemo, useOptimistic, useRef } from 'react'
import { areShortcutsBlocked } from '../../common/shortcuts'
import { showFailure, tellFailure } from '../../common/tellFailure'
import { bringAttachments } from '../../common/transfers'
import { isPressed, keyLabel, MESSAGE_KEYS } from '../../common/viewKeys'
import { usePaneInUse } from '../../frame'
import { isGuestIn, sessionPlaces } from '../../host'
import type { ComposerDocument, DraftSend } from '../../stores/composerDrafts'
import { sendsElsewhere, sessionStore, useSession } from '../../stores/sessions'
import { type Translate, useText } from '../../texts'
import { ContextMeter } from '../contextMeter'
import { ModelElsewhere, PermissionControl, SessionModelControls, type SessionSettings } from '../modelSelector'
import { SubscriptionNote } from '../subscription'
import styles from './Composer.module.css'
import { ComposerBox, type ComposerBoxHandle } from './ComposerBox'
import { ComputerNotice } from './ComputerNotice'
import { ContinuationNotice } from './ContinuationNotice'
import { GoalNotice } from './GoalNotice'
import { HostNotice } from './HostNotice'
import { useHeldBackMessage } from './heldBack'
import { usePredictedPrompt } from './promptPrediction'
import { type ComposerMessage, createQueuedInput, draftOf } from './queuedInput'
import { RightsNotice } from './RightsNotice'
import { SignInAgainNotice } from './SignInAgainNotice'
import { useCommandNotices } from './slashCommands/useCommandNotices'
import { WaitingInputs } from './WaitingInputs'

/**
 * The ref belongs to the caller, which writes and quotes through it. Here it is handed on to the
 * box and used to give the focus back when a notice or a menu is done.
 */
interface ComposerProps {
  readonly sessionId: string
  readonly box: RefObject<ComposerBoxHandle | null>
}

/** Where the user writes to the agent of a session. */
export function Composer({ sessionId, box }: ComposerProps) {
  const t = useText()
  const isGuest = isGuestIn(sessionId)
  const stored = useSession(sessionId, ({ row }) => row)
  const isRunning = useSession(sessionId, ({ status }) => status.isRunning)
  // A turn that belongs to someone else runs on: neither the stop button nor Escape is offered for
  // it.
  const canStop = useSession(sessionId, ({ status, isOthersTurn }) => status.isRunning && !isOthersTurn)
  // Lays the patches over the stored row while their transition runs. Afterwards React shows the
  // stored row again, so a change that the host refused vanishes by itself. Without a row there is
  // nothing to patch.
  const [row, showPatch] = useOptimistic(
    stored,
    (known, patch: SessionSettingsPatch) => known && { ...known, ...patch },
  )
  const settings = useMemo(() => row && settingsOf(row), [row])

  // `showPatch` has to be called inside the transition, and the transition lasts until the host
  // has answered. Choosing another model thus shows at once and holds for as long as the request
  // is under way.
  const change = (patch: SessionSettingsPatch) =>
    startTransition(async () => {
      showPatch(patch)
      await tellFailure(() => sessionStore.changeSettings(sessionId, patch))
    })
  // Answers with the text of a problem, or undefined when the host has accepted the message.
  const send = async (message: ComposerMessage, leaves: DraftSend['leaves']) => {
    if (!row || !settings) return t('chat.error.notReady')
    const { agent: agentKind, ...options } = settings
    // A string here is the reason why the files couldn't be brought. Returning it now keeps the
    // draft from being told that it leaves.
    const attachments = await bringAttachments(sessionId, message.attachments)
    if (typeof attachments === 'string') return attachments
    // The settings stem from the patched row, so a model chosen a moment ago goes with this
    // message even if the host hasn't confirmed it yet.
    const input = createQueuedInput({ ...message, attachments }, { agentKind, workingDir: row.workingDir, ...options })
    // Called before the input is sent, with the client id that the input will have. Nothing waits
    // for it.
    void leaves({ sessionId, clientId: input.clientId })
    const problem = await sendInput(t, sessionId, input)
    // Without a running turn it is on its way already.
    if (!problem && message.isUrgent && !isGuest) await sessionStore.sendQueuedNow(sessionId, input.clientId)
    return problem
  }
  useCommandNotices(sessionId)
  useHeldBackMessage(sessionId)
  const stop = () => {
    // A send that is still registered for elsewhere is taken back instead of stopping the
    // session's turn. Only the other case asks the host, and its failure is shown.
    if (sendsElsewhere.getSnapshot().has(sessionId)) sendsElsewhere.takeBack(sessionId)
    else sessionStore.stop(sessionId).catch(showFailure)
  }
  // `document.body` is the target when nothing has the focus, and then the key counts for the
  // agent as it does inside `main`.
  useEscape((target) => {
    // Who leaves a sidebar or the header doesn't mean the agent.
    if (target !== document.body && !target.closest('main')) box.current?.focus()
    else if (canStop) stop()
  })

  const canSteer = useSession(sessionId, (state) => state.canSteer)
  const predicted = usePredictedPrompt(sessionId)
  // At rest a predicted prompt goes before the usual invitation. During a turn the prediction
  // isn't offered in the placeholder, which says instead whether a message can still steer the
  // agent.
  const placeholder = !isRunning
    ? predicted
      ? t('promptPrediction.offer', { prompt: predicted })
      : t(isGuest ? 'devices.share.reply' : 'composer.placeholder')
    : canSteer
      ? t('composer.placeholderSteering', { keys: keyLabel(MESSAGE_KEYS.sendNow) })
      : t('composer.placeholderRunning')

  const agentDeviceId = row?.agentDeviceId
  // The device on which the agent runs goes before the one that holds the session. Only when there
  // is neither does the note on the subscription appear.
  const deviceId = agentDeviceId ?? sessionPlaces.deviceOf(sessionId)
  // What lies in a folder of a host can't be named.
  const folderHere = row?.remoteHostId ? '' : (row?.workingDir ?? '')
  // Shared by the controls below, so that closing any of them puts the focus back into the box.
  const controls = { settings: settings ?? undefined, onClosed: () => box.current?.focus() }
  return (
    <div className={styles.composer}>
      <SignInAgainNotice />
      <ComputerNotice sessionId={sessionId} focusText={() => box.current?.focus()} />
      <HostNotice sessionId={sessionId} />
      <GoalNotice sessionId={sessionId} focusText={() => box.current?.focus()} />
      <RightsNotice sessionId={sessionId} />
      <ContinuationNotice sessionId={sessionId} focusText={() => box.current?.focus()} />
      <WaitingInputs sessionId={sessionId} focusText={() => box.current?.focus()} />
      <ComposerBox
        ref={box}
        draftId={sessionId}
        placeholder={placeholder}
        predicted={predicted}
        workingDir={folderHere}
        commandPlace={
          row && !isGuest
            ? { agentKind: fromStoredAgentKind(row.agentKind), workingDir: folderHere, sessionId }
            : undefined
        }
        session={
          settings ? { agentKind: settings.agent, providerId: settings.providerId, model: settings.model } : undefined
        }
        isLoading={!row}
        onSend={send}
        onStop={canStop ? stop : undefined}
        listEarlier={() => earlierMessages(sessionId)}
        leading={!isGuest && <PermissionControl {...controls} onChange={change} />}
        trailing={
          !isGuest && (
            <>
              {settings && !deviceId && <SubscriptionNote {...settings} />}
              <ContextMeter sessionId={sessionId} onClosed={controls.onClosed} />
              {settings && agentDeviceId ? (
                <ModelElsewhere
                  deviceId={agentDeviceId}
                  settings={settings}
                  onChange={change}
                  onClosed={controls.onClosed}
                />
              ) : (
                <SessionModelControls {...controls} sessionId={sessionId} onChange={change} />
              )}
            </>
          )
        }
      />
    </div>
  )
}

/** Answers why the host refused the input, in the user's language. */
export async function sendInput(
  t: Translate,
  sessionId: string,
  input: ReturnType<typeof createQueuedInput>,
): Promise<string | undefined> {
  const outcome = await sessionStore.send(sessionId, input)
  if (outcome.accepted) return undefined
  // The code picks the advice. If that is only the general `chat.error.notSent` and the host said
  // `disk full`, the user reads the advice followed by `(disk full)`; a more specific advice
  // stands without the host's words.
  const { textKey } = adviceFor({ codes: [outcome.code], message: outcome.message })
  const advice = t(textKey, { folder: input.createOpts.workingDir })
  // Nobody has foreseen it: the host's own words are all that there is to go by.
  return textKey === 'chat.error.notSent' && outcome.message ? `${advice} (${outcome.message})` : advice
}

/** What the user has said in the session, the latest first. */
function earlierMessages(sessionId: string): ComposerDocument[] {
  // Read when the box asks for the list, without a subscription, so new messages don't render the
  // composer again on this account.
  const { messages } = sessionStore.getSnapshot(sessionId)
  const said = messages
    .filter(({ role, content, agentMeta }) => role === 'user' && content && isUsersOwn(agentMeta))
    .toReversed()
  // Brings each message back into the form that the composer edits. Those that have no text in
  // that form are left out, so stepping back never lands on an empty entry.
  return said.flatMap(({ clientId, content, persistedContent = '' }) => {
    const { text } = draftOf({ clientId, text: content, persistedContent })
    return text ? [text] : []
  })
}

/**
 * Takes just the settings out of the row and turns the stored agent kind into the one used in the
 * pages. `send` spreads all of them but the agent into the options of the input, so a field added
 * here travels with each message too.
 */
const settingsOf = ({ agentKind, ...row }: SessionRow): SessionSettings => ({
  agent: fromStoredAgentKind(agentKind),
  model: row.model,
  providerId: row.providerId,
  effort: row.effort,
  permissionMode: row.permissionMode,
  fastMode: row.fastMode,
  planMode: row.planMode,
})

/** The key counts when no menu, dialog or input method has had a use for it. */
function useEscape(handler: (target: Element) => void): void {
  const isPaneInUse = usePaneInUse()
  // The listener is registered once and reads the newest handler from here. If it held the handler
  // directly, it would keep the `canStop` and session of the first render.
  const latest = useRef({ handler, isPaneInUse })
  latest.current = { handler, isPaneInUse }
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      // The listener sits on the window, so handlers further down run first and can claim the key
      // with `preventDefault`. Repeats are passed over: holding the key down must not bring the
      // focus back and then stop the agent as well.
      if (!isPressed(MESSAGE_KEYS.stop, event) || event.repeat || event.defaultPrevented) return
      // Browsers report the key code 229 for a key that an input method is handling, also in cases
      // where `isComposing` is false.
      if (event.isComposing || event.keyCode === 229 || areShortcutsBlocked() || !latest.current.isPaneInUse()) return
      // Marks the key as used for listeners that run after this one.
      event.preventDefault()
      latest.current.handler(event.target as Element)
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [])
}

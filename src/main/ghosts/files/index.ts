/*
 * Answers the 'fs-request' messages by which plug-ins touch files. A request passes dispatch,
 * which checks operation, root and right to act, and then goes one of three ways: to the plug-in's
 * private folder, to a deposit opened by token, or into the project of the calling agent. Refusals
 * come back as plain { ok: false, message } values, and whatever is thrown on the way is caught
 * where the slot is registered. Only the project way asks for consent, and it checks the session
 * again after the answer, just before it writes.
 */
import path from 'node:path'
import { openWorkspaceRoot } from '@marnu/host-files/boundary'
import { isReachable } from '@marnu/host-files/isReachable'
import { writeFileInRoot } from '@marnu/host-files/rootFiles'
import { errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import { type ConsentDeps, createToolConsent, type ToolCaller } from '../../tools/framework'
import type { GhostCalls, GhostSlotRequest, GhostSlots } from '../types'
import { createSaveDeposits } from './deposits'
import { MAX_SHOWN_CHARS } from './limits'
import { createOwnFiles } from './ownFiles'
import { decodeContent, validateFsRelPath } from './relativePath'

const GHOST_FS_OPS = ['read', 'list', 'delete', 'write'] as const
const GHOST_FS_ROOTS = ['data', 'workdir', 'save'] as const

export interface GhostFilesDeps {
  /** Of the data owner. */
  readonly ownerDir: string
  readonly slots: GhostSlots
  readonly calls: Pick<GhostCalls, 'findPending' | 'hold'>
  /** The session whose agent calls a plug-in; undefined where it is gone, or runs on another computer. */
  readonly callerOf: (sessionId: string) => Promise<ToolCaller | undefined>
  readonly consent: ConsentDeps
}

const refuse = (message: string) => ({ ok: false, message }) as const
const NOT_IN_CALL = '本操作不在当前 Agent 授权调用中，且插件未声明自主 fs 能力'

/** Files of plug-ins: their own, and those that they write for the agent that calls them. */
export function createGhostFiles(deps: GhostFilesDeps) {
  const { ownerDir, slots, calls, callerOf, consent } = deps
  const log = createLogger('ghosts')
  const own = createOwnFiles(path.join(ownerDir, 'ghost-fs'))
  const askToEdit = createToolConsent(consent, { isEdit: true })
  const deposits = createSaveDeposits()

  // Operation and root are checked first, so the code below can rely on both being one of the
  // listed names.
  async function dispatch(request: GhostSlotRequest) {
    const { ghost, message } = request
    const { op, root, path: given, content, encoding } = message
    if (!isOneOf(GHOST_FS_OPS, op)) return refuse(`op 必须是 ${GHOST_FS_OPS.join(' / ')}`)
    if (!isOneOf(GHOST_FS_ROOTS, root)) return refuse(`root 必须是 ${GHOST_FS_ROOTS.join(' / ')}`)
    const call = calls.findPending(ghost.key, message.callId)
    // A plug-in whose manifest declares no fs gets past here in two cases: root "save", where the
    // token decides later, or root "workdir" during a pending call that belongs to a session.
    // Listing "data" without the declaration ends here.
    if (!ghost.manifest.fs && root !== 'save' && !(root === 'workdir' && call?.sessionId)) return refuse(NOT_IN_CALL)
    if (root === 'data') {
      // An absent or empty path means the private folder itself, and that is accepted for "list"
      // alone. With any other operation the path goes to the validator as given, so a delete can't
      // pass as one of the whole folder by this exception.
      const isRoot = op === 'list' && (given === undefined || given === '')
      const fault = isRoot ? null : validateFsRelPath(given)
      return fault ? refuse(fault) : own.handle(ghost.key, op, isRoot ? '' : String(given), content, encoding)
    }
    // Past this line the root is "save" or "workdir", and both can only be written to.
    if (op !== 'write') return refuse(`root:"${root}" 只支持 op:"write"(read/list/delete 仅限私有目录 root:"data")`)
    return root === 'save' ? saveToDeposit(request) : writeToProject(request)
  }

  async function saveToDeposit({ ghost, message }: GhostSlotRequest) {
    const { token, path: given, content, encoding } = message
    if (typeof token !== 'string' || !token) {
      return refuse('root:"save" 需要 token(来自 ghost_call 顶层 save_dir 过户注入的 args.save_deposit.token)')
    }
    // Path and content are checked before the deposit is touched, so a malformed request never
    // reaches deposits.write.
    const file = parseFile(given, content, encoding)
    if ('message' in file) return file
    // Folders in the given path are dropped: "reports/a.json" is offered to the deposit as
    // "a.json". The answer and the log use the name that the deposit returns.
    const fileName = path.posix.basename(file.relativePath)
    const stored = await deposits.write(ghost.key, token, fileName, file.bytes)
    if (stored === null) {
      return refuse('save 票据无效或预算已用尽(过期/次数/字节;请主 agent 重新过户 save_dir)')
    }
    log.info('ghost fs write (save)', { ghostId: ghost.key, fileName: stored, bytes: file.bytes.length })
    return { ok: true, op: 'write', path: stored, bytes: file.bytes.length }
  }

  /** As the agent's own tool for files would: by the rights of its turn, and while its call lasts. */
  async function writeToProject({ ghost, message, signal }: GhostSlotRequest) {
    const { callId, path: given, content, encoding } = message
    // Looked up again because a plug-in that declares fs passes dispatch without any pending call.
    // Writing to a project needs both the call and its live session, whatever the manifest says.
    const call = calls.findPending(ghost.key, callId)
    const caller = call?.sessionId ? await callerOf(call.sessionId) : undefined
    if (!call || !caller) return refuse(NOT_IN_CALL)
    const file = parseFile(given, content, encoding)
    if ('message' in file) return file
    const { relativePath, bytes } = file
    const root = await openWorkspaceRoot(caller.workingDir)
    const input = { file_path: path.join(root.rootDir, relativePath), content: shown(bytes) }
    // The user may take his time.
    const release = calls.hold(ghost.key, call.callId)
    try {
      // Ends the question as soon as either the request or the agent's call is aborted.
      const until = AbortSignal.any([signal, call.signal])
      const rules = [{ toolName: `marnu:${ghost.manifest.id}` }]
      const refusal = await askToEdit(caller, { toolName: 'Write', input, rules }, until)
      if (refusal) return refuse(refusal.message)
      // The session may have moved to another folder or ended while the user was deciding. Consent
      // was given for the old folder, so the write goes on only if the working directory is still
      // the same.
      const isSame = (await callerOf(caller.sessionId ?? ''))?.workingDir === caller.workingDir
      if (until.aborted || !isSame) return refuse('Task or permissions changed; retry with the current scope.')
      // A file that is there keeps its permissions.
      const isNew = !(await isReachable(path.join(root.rootReal, relativePath)))
      // The mode is passed for new files only; for an existing one it is left out, so that 0o644
      // is not forced on it.
      await writeFileInRoot(root, { relativePath, data: bytes, overwrite: true, ...(isNew && { mode: 0o644 }) })
    } finally {
      // Runs after a refusal, an error or a success alike, so the hold on the call never outlasts
      // this request.
      release?.()
    }
    log.info('ghost fs write (workdir)', { ghostId: ghost.key, bytes: bytes.length })
    return { ok: true, op: 'write', path: relativePath, bytes: bytes.length }
  }

  slots.add('fs-request', async (request) => {
    try {
      return await dispatch(request)
    } catch (error) {
      // The details stay in the log; the plug-in gets a general message without paths or error
      // texts of the host.
      log.warn('ghost fs-request unexpected failure', { ghostId: request.ghost.key, error: errorText(error) })
      return refuse('写文件失败(主机内部错误)')
    }
  })

  return {
    /** Hands a folder over to a plug-in: the token goes to it as `args.save_deposit.token`. */
    openDeposit: deposits.open,
    /** The plug-in is removed. */
    forget: own.remove,
  }
}

/**
 * Compares with some, since includes on a typed list would not accept an unknown value. A match
 * narrows the value to the listed names.
 */
const isOneOf = <T extends string>(names: readonly T[], value: unknown): value is T =>
  names.some((name) => name === value)

/**
 * Callers tell the outcomes apart by the key "message", which only a refusal has; the result of a
 * success must not gain a field of that name.
 */
function parseFile(given: unknown, content: unknown, encoding: unknown) {
  const fault = validateFsRelPath(given)
  if (fault) return refuse(fault)
  const decoded = decodeContent(content, encoding)
  return 'error' in decoded ? refuse(decoded.error) : { relativePath: String(given), bytes: decoded.bytes }
}

/**
 * Cuts content down for the consent question. A zero byte among the first 20,000 marks it as
 * binary, and only its size is shown. Otherwise 80,000 bytes are decoded, which is enough for
 * 20,000 characters of UTF-8, and a character split at the end of that slice lies beyond the cut.
 * So 30,000 ASCII letters give the first 20,000 and a line with "…".
 */
function shown(bytes: Buffer): string {
  if (bytes.subarray(0, MAX_SHOWN_CHARS).includes(0)) return `(${bytes.length} bytes)`
  const text = bytes.subarray(0, 4 * MAX_SHOWN_CHARS).toString()
  return text.length > MAX_SHOWN_CHARS ? `${text.slice(0, MAX_SHOWN_CHARS)}\n…` : text
}

/*
 * Registers the tools for reading the guide and for writing, packing and installing a plug-in. The
 * three that work on a folder go through `change`, which checks the session, resolves the paths,
 * asks for leave to write and only then hands over to the forge. A refusal at one of these steps,
 * returned or thrown, ends as an error payload with a code and a log entry, so the agent can read
 * why it failed. Installing adds a check of its own, made by `captureInstall` just before the
 * forge is called.
 */
import path from 'node:path'
import type { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import * as z from 'zod'
import { errorCode, errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import type { HostText } from '../../foundation/types'
import { FORGE_TEMPLATES, type ForgeResult, type GhostForge } from '../../ghosts/types'
import {
  type ConsentDeps,
  type ConsentReview,
  createToolConsent,
  errorPayload,
  okPayload,
  refuse,
  resolvePathInsideRoot,
  type ToolCaller,
  type ToolResult,
} from '../framework'
import { buildForgeGuideToc, extractForgeGuideSection } from './forgeGuide'
import { captureInstall, getForgeSessionFsGate } from './forgeSession'

export interface ForgeToolsDeps extends ConsentReview {
  readonly forge: GhostForge
  readonly consent: ConsentDeps
  readonly text: HostText
}

type Answer = (tool: string, caller: ToolCaller, work: () => Promise<ToolResult>) => Promise<ToolResult>

/** Where a plug-in in the making lies, for whoever changes it. */
interface Place {
  readonly root: string
  readonly folder: string
}

/**
 * The guide goes out as bare text, without the envelope that `okPayload` gives to results.
 */
const plain = (text: string): ToolResult => ({ content: [{ type: 'text', text }] })

const dir = z.string().min(1).max(4096).describe("The plug-in's folder, within your working directory.")
const icon_source = z
  .string()
  .min(1)
  .max(4096)
  .optional()
  .describe('A picture in your working directory that becomes the icon: square, with a clear ground.')

/** The tools by which an agent makes a plug-in, from its first files to its installation. */
export function createForgeTools({ forge, consent, text, review, note }: ForgeToolsDeps) {
  const logger = createLogger('tools/ghosts')
  // Made once here and not per server, so the servers set up by the function below share one
  // consent.
  const askToWrite = createToolConsent(consent, { isEdit: true, reviewer: { review, note } })

  return (server: McpServer, caller: ToolCaller, answer: Answer): void => {
    // Whatever the reason why a path can't be resolved, the agent gets PATH_NOT_ALLOWED with the
    // text of the error.
    const inside = (wanted: string) =>
      resolvePathInsideRoot(caller.workingDir, wanted).catch((error) => {
        throw refuse('PATH_NOT_ALLOWED', errorText(error))
      })

    /** Does the work where the session may change the folder. */
    async function change(
      toolName: string,
      args: { readonly dir: string; readonly icon_source?: string | undefined },
      signal: AbortSignal,
      work: (place: Place, icon: string | undefined) => Promise<ForgeResult>,
      writes = true,
    ): Promise<ToolResult> {
      // The inner function brings returned refusals and thrown errors to one shape. For `../mine`,
      // `inside` throws, the `catch` below turns it into `{ ok: false, errorCode:
      // 'PATH_NOT_ALLOWED' }`, and it is logged and answered like a refusal by the session check.
      // An error without a code becomes INTERNAL.
      const result = await (async (): Promise<ForgeResult> => {
        // Goes before the paths and the question, so that the user isn't asked about a folder that
        // the session can't change anyway.
        const gate = await getForgeSessionFsGate(caller, consent)
        if (!gate.ok) return gate
        const folder = await inside(args.dir)
        // The picture is held to the working directory as well. Left out, it stays undefined and
        // the forge is told of none.
        const icon = args.icon_source === undefined ? undefined : await inside(args.icon_source)
        // The question carries the resolved folder in place of what the agent wrote, while
        // `icon_source` stays as written. With `writes` false the expression is false and nothing
        // is asked.
        const refusal = writes && (await askToWrite(caller, { toolName, input: { ...args, dir: folder } }, signal))
        if (refusal) return { ok: false, errorCode: refusal.code, message: refusal.message }
        // Reached only with an open session check, resolved paths and no refusal. What the forge
        // throws lands in the same `catch`.
        return work({ root: path.resolve(gate.workingDir), folder }, icon)
      })().catch(
        (error) => ({ ok: false, errorCode: errorCode(error) ?? 'INTERNAL', message: errorText(error) }) as const,
      )
      if (result.ok) return okPayload(result)
      logger.warn(`${toolName} rejected`, { dir: args.dir, errorCode: result.errorCode })
      return errorPayload(result.errorCode, result.message)
    }

    server.registerTool(
      'ghost_forge_guide',
      {
        description:
          'Tells how a plug-in is made: an extension of this app with tools for agents, cards, panels, programs or skills. Read it before you write one. Without a section it answers the contents.',
        inputSchema: { section: z.string().max(200).optional().describe('A number or a word of its title.') },
      },
      ({ section }) =>
        answer('ghost_forge_guide', caller, async () => {
          const guide = await forge.readGuide()
          // A section of nothing but spaces counts as none and gets the contents.
          if (!section?.trim()) return plain(buildForgeGuideToc(guide))
          const found = extractForgeGuideSection(guide, section)
          if (found.ok) return plain(found.text)
          // The first text says that several chapters match and asks for a more exact number, the
          // second that none does. Either way the candidates follow one to a line, so the agent
          // can pick one and call again.
          const fault = found.isAmbiguous ? '命中多章,换更精确的章号:' : '未命中任何章节,可用章节:'
          return errorPayload('SECTION_NOT_FOUND', [`section "${section}" ${fault}`, ...found.candidates].join('\n'))
        }),
    )

    // `dir` is taken out of the request, because the forge gets the resolved folder as an argument
    // of its own. The rest is passed on as the schema let it through, with name, description and
    // author already trimmed.
    server.registerTool(
      'ghost_forge_scaffold',
      {
        description: 'Writes the first files of a new plug-in into an empty folder.',
        inputSchema: {
          dir,
          id: z.string().max(32).describe('Small letters, digits and "-". It stays the same for all versions.'),
          name: z.string().trim().min(1).max(80).describe('As the user reads it.'),
          description: z.string().trim().min(1).max(500).optional().describe('What it is for, also for agents.'),
          author: z.string().trim().min(1).max(80).optional(),
          template: z
            .enum(FORGE_TEMPLATES)
            .optional()
            .describe(
              '"agent-action": with a tool for agents. "node-json-rpc", "node-mcp": with a program of its own.',
            ),
        },
      },
      ({ dir, ...request }, { signal }) =>
        answer('ghost_forge_scaffold', caller, () =>
          change('ghost_forge_scaffold', { ...request, dir }, signal, ({ folder, root }) =>
            forge.scaffold(folder, root, request),
          ),
        ),
    )

    // `writes` keeps its default here, so packing needs the same leave as a scaffold.
    server.registerTool(
      'ghost_forge_pack',
      {
        description: 'Checks a plug-in and makes one file of it, which others can install.',
        inputSchema: { dir, icon_source },
      },
      (args, { signal }) =>
        answer('ghost_forge_pack', caller, () =>
          change('ghost_forge_pack', args, signal, ({ folder, root }, icon) => forge.pack(folder, root, icon)),
        ),
    )

    // `captureInstall` is called within `work`, after the folder has passed and after a question
    // about writing, if there was one. The turn that the installation is bound to is thus the one
    // at that moment, and the session check runs a second time. With an `icon_source` the call
    // needs leave to write first; without one the first question is the forge's own, through the
    // prompt in the task.
    server.registerTool(
      'ghost_forge_install',
      {
        description:
          'Installs a plug-in that you have made, or its next version, for the user, who is asked. Its tools are there at once, by ghost_call.',
        inputSchema: { dir, icon_source },
      },
      (args, { signal }) =>
        answer('ghost_forge_install', caller, () =>
          change(
            'ghost_forge_install',
            args,
            signal,
            async ({ folder, root }, icon) =>
              forge.install(folder, root, await captureInstall(caller, signal, consent, text), icon),
            // The app asks about the installation itself.
            args.icon_source !== undefined,
          ),
        ),
    )
  }
}

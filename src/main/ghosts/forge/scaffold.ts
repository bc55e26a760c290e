/*
 * Puts together the files of a new plug-in in memory and writes nothing itself. The chosen
 * template gives the program, perhaps a worker, and the manifest fields that belong to both;
 * scaffoldFiles adds what the request says and returns contents by relative path.
 */
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import type { ForgeScaffoldRequest } from '../types'
import { AGENT_ACTION_LOGIC, JSON_RPC_LOGIC, JSON_RPC_WORKER, MCP_LOGIC, MCP_WORKER, PLAIN_LOGIC } from './templates'

const ICON = 'assets/icon.png'
/**
 * Stands both in the manifest as node.entry and as the key of the worker's file, so the two cannot
 * drift apart.
 */
const WORKER = 'node/worker.cjs'

interface Template {
  readonly logic: string
  readonly worker?: string
  readonly declares?: Partial<GhostManifest>
}

const text = (description: string) => ({
  type: 'object',
  properties: { text: { type: 'string', description } },
  required: ['text'],
})

/**
 * The Record type demands an entry for each template name of the request, so a new name without
 * one does not compile.
 */
const TEMPLATES: Readonly<Record<NonNullable<ForgeScaffoldRequest['template']>, Template>> = {
  plain: { logic: PLAIN_LOGIC },
  'agent-action': {
    logic: AGENT_ACTION_LOGIC,
    declares: {
      tools: [
        {
          name: 'count_words',
          description: 'Counts the words of a text.',
          parameters: text('The text whose words are counted.'),
        },
      ],
    },
  },
  'node-json-rpc': {
    logic: JSON_RPC_LOGIC,
    worker: JSON_RPC_WORKER,
    declares: {
      node: { entry: WORKER, lifecycle: 'on-demand', protocol: 'json-rpc' },
      tools: [{ name: 'node_echo', description: 'Answers what it is given.', parameters: text('What comes back.') }],
    },
  },
  'node-mcp': {
    logic: MCP_LOGIC,
    worker: MCP_WORKER,
    declares: {
      node: { entry: WORKER, lifecycle: 'on-demand', protocol: 'mcp-stdio' },
      tools: [{ name: 'echo_via_mcp', description: 'Answers what it is given.', parameters: text('What comes back.') }],
    },
  },
}

/** What a new plug-in begins with: it can be installed as it is. */
export function scaffoldFiles(
  { id, name, description, author, template = 'plain' }: ForgeScaffoldRequest,
  icon: Uint8Array,
): ReadonlyMap<string, string | Uint8Array> {
  // Object.hasOwn keeps a name like 'toString' from finding something inherited; an unknown name
  // gets the plain template.
  const { logic, worker, declares } = Object.hasOwn(TEMPLATES, template) ? TEMPLATES[template] : TEMPLATES.plain
  // An empty description or author is left out altogether. declares comes last and would win over
  // a field of the same name.
  const manifest: GhostManifest = {
    ...{ schemaVersion: 3, id, name, version: '0.1.0' },
    ...(description && { description }),
    ...(author && { author }),
    icon: ICON,
    ...declares,
  }
  return new Map<string, string | Uint8Array>([
    ['ghost.json', `${JSON.stringify(manifest, null, 2)}\n`],
    ['main.js', logic],
    [ICON, icon],
    ...(worker ? [[WORKER, worker] as const] : []),
  ])
}

/*
 * Turns the XML of a UI dump into a flat list, with string splitting in place of an XML parser.
 * The text is cut at each node, a tag is split into attributes, and the values are decoded when
 * `nodeOf` asks for them. The order of the document stays, the nesting is lost. This counts on
 * values in double quotes in which quotes and angle brackets are escaped.
 */
import type { UiNode } from './types'

const NAMED: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }

/** The things that "uiautomator dump" lists, without those that say nothing and do nothing. */
export function parseUiNodes(xml: string): readonly UiNode[] {
  const nodes: UiNode[] = []
  // The first part is what stands before any node, so XML without nodes gives an empty list.
  for (const rest of xml.split('<node ').slice(1)) {
    const values = attributesOf(rest.slice(0, rest.indexOf('>')))
    // Decoded only after the split at the quotes, because a `&quot;` decoded earlier would cut its
    // value in two.
    const node = nodeOf((name) => decode(values.get(name) ?? ''))
    if (node.text || node.content_desc || node.clickable || node.scrollable || node.focused) nodes.push(node)
  }
  return nodes
}

/** `name="value"`, one after the other. */
function attributesOf(tag: string): ReadonlyMap<string, string> {
  // `text="OK" class="a"` splits into `text=`, `OK`, ` class=`, `a` and an empty rest. Even parts
  // are names that lose their equals sign, and the odd part after each is its value.
  const parts = tag.split('"')
  return new Map(
    parts.flatMap((part, index) => (index % 2 ? [] : [[part.trim().slice(0, -1), parts[index + 1] ?? '']])),
  )
}

function nodeOf(value: (name: string) => string): UiNode {
  const texts = {
    ...{ text: value('text'), content_desc: value('content-desc'), resource_id: value('resource-id') },
    ...{ class_name: value('class'), package: value('package') },
  }
  const flags = {
    ...{ clickable: value('clickable'), scrollable: value('scrollable'), checked: value('checked') },
    ...{ selected: value('selected'), focused: value('focused'), password: value('password') },
    disabled: String(value('enabled') === 'false'),
  }
  // `[0,84][1080,210]` gives 0, 84, 1080 and 210. With any other count the bounds are left out.
  const bounds = value('bounds').match(/-?\d+/g)?.map(Number)
  return {
    ...Object.fromEntries(Object.entries(texts).filter(([, text]) => text)),
    ...(bounds?.length === 4 && { bounds }),
    ...Object.fromEntries(Object.entries(flags).flatMap(([name, flag]) => (flag === 'true' ? [[name, true]] : []))),
  }
}

/**
 * Goes over the text once, so `&amp;lt;` becomes `&lt;` and not `<`. Names that are not in the
 * table stay as they are written.
 */
const decode = (text: string): string =>
  text.replace(/&(?:#(\d{1,7})|#x([\da-f]{1,6})|(\w{2,4}));/gi, (whole, decimal, hex, name) => {
    if (name) return NAMED[name] ?? whole
    const code = decimal ? Number(decimal) : Number.parseInt(hex, 16)
    // Seven decimal digits reach beyond the last code point, for which `fromCodePoint` would
    // throw.
    return code <= 0x10ffff ? String.fromCodePoint(code) : whole
  })

/** Nobody sees these, or they change where the others stand. A line's end, a tab and the form of an emoji are harmless. */
const HIDDEN = /(?!\n|\t|\uFE0F)[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}\u2800]/gu
/** So many blanks in a row push what follows out of sight. */
const LONG_GAP = /[^\S\n]{40,}/g
/** No writing puts so many marks on one letter. A browser takes minutes to place some ten thousands. */
const PILE = /(?<=\p{M}{30})\p{M}+/gu

/** Letters of other scripts that nobody can tell from Latin ones: "gіthub.com" with one of them is another address. */
const LOOKALIKES = /[аеорсухіјѕһӏԁԛԝАВЕЅІЈКМНОРСТУХҮԌονιαρυΑΒΕΖΗΙΚΜΝΟΡΤΥΧօսոցհԱՕᎪᏴᏟᎬᎻᎫᏞᎷᏢᏚᎢᏙᏃ]/gu
/** A word that can pass for a Latin one from beginning to end. */
const LATIN_LOOK = new RegExp(`^(?:\\p{Script=Latin}|${LOOKALIKES.source})+$`, 'u')

/** The text with everything in sight that could hide a part of it. */
export function visibleText(text: string): string {
  return text
    .replace(HIDDEN, (character) => `⟦${codeOf(character)}⟧`)
    .replace(/[\p{L}\p{N}._-]+/gu, (name) => (/[a-z]/i.test(name) ? name.replace(/\p{L}+/gu, markLookalikes) : name))
    .replace(LONG_GAP, counted)
    .replace(PILE, counted)
}

const markLookalikes = (word: string) =>
  LATIN_LOOK.test(word) ? word.replace(LOOKALIKES, (letter) => `⟦${codeOf(letter)}⟧`) : word

/** The text as it is but for marks that pile up on a letter without end. */
export const withoutPiles = (text: string): string => text.replace(PILE, counted)

const counted = (row: string) => `⟦${codeOf(row)} × ${row.length}⟧`

const codeOf = (text: string) => `U+${(text.codePointAt(0) ?? 0).toString(16).toUpperCase().padStart(4, '0')}`

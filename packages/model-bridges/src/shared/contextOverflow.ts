/** Services say in many ways that a conversation has become too long. Agents make room when they hear it in their own. */
const OVERFLOW =
  /prompt is too long|context[ _](window|length|size)|too many (input |prompt )?tokens|exceed_context_size/i

export const isContextOverflow = (text: string): boolean => OVERFLOW.test(text)

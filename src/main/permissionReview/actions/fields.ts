/*
 * Writes the tool's name and input as one JSON text.
 */
import type { JsonRecord } from '@marnu/maker-shared/records'

export const describeTool = (toolName: string, input: JsonRecord) => JSON.stringify({ toolName, input })

/** Of a message between a program and the plug-in's logic. */
export const MAX_STDIO_LINE_BYTES = 1024 * 1024
/** Of bytes for a standard input, as Base64. */
export const MAX_STDIN_CHUNK_CHARS = 2 * 1024 * 1024
/** What it asks of the host before that takes a rest of a second. */
export const MAX_MESSAGES_IN_A_ROW = 2000
/** Of what the host has for a program that doesn't read it. With more it is ended. */
export const MAX_UNREAD_BYTES = 64 * 1024 * 1024
/** How long the host works in a second on what one program says. Then the program waits, and others have their turn. */
export const MAX_WORK_MS_PER_SECOND = 200
/** What it tells the plug-in's logic unasked. More than that is dropped. */
export const MAX_NOTIFICATIONS_PER_SECOND = 200
/** Of its last complaints, which explain why it has ended. */
export const MAX_COMPLAINT_CHARS = 4096

export const START_LIMIT_MS = 15_000
export const MAX_START_ATTEMPTS = 3
/** How long a request waits while the program says nothing at all. */
export const SILENCE_LIMIT_MS = 60_000
export const REQUEST_LIMIT_MS = 30 * 60_000
export const MCP_INITIALIZE_LIMIT_MS = 10_000
/** It ends by itself when it is told to; after this time it is ended. */
export const POLITE_END_MS = 2_000
/** How long its streams are read when it has ended: something that it has started may hold them open. */
export const STREAMS_LIMIT_MS = 1_000
export const PROCESS_STOP_WAIT_TIMEOUT_MS = 5_000

export const MAX_OPEN_REQUESTS = 200
export const MAX_PROGRAMS = 8
export const MAX_CHILDREN = 16
export const MAX_CHILD_ARGUMENTS = 64
export const MAX_ARGUMENT_CHARS = 8192
/** How long a program waits until another one of its plug-in runs. */
export const SPAWN_LIMIT_MS = 15_000
export const MAX_LOGIN_ADDRESS_CHARS = 8192
/** Whether the user wants to sign in. */
export const LOGIN_QUESTION_LIMIT_MS = 10 * 60_000
/** How long a plug-in doesn't ask again. */
export const LOGIN_REFUSAL_LASTS_MS = 10 * 60_000

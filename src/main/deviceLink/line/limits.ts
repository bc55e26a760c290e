/** The relay ends a connection that sends more at once. */
export const MAX_FRAME_BYTES = 1_000_000
/** Written as text within text, a piece grows to twice its length at most. */
export const CHUNK_BYTES = 128 * 1024
export const MAX_MESSAGE_BYTES = 8 * 1024 * 1024
/** What is on its way to a device, and not confirmed. A longer message goes alone. */
export const FLYING_BYTES = 1024 * 1024
export const FLYING_MESSAGES = 64
/** What waits for a device. */
export const MAX_WAITING_BYTES = 16 * 1024 * 1024
export const MAX_WAITING_PUSH_BYTES = 2 * 1024 * 1024
export const MAX_WAITING_MESSAGES = 2000
/** With so little before it an urgent request keeps its place; else it goes ahead. */
export const SHORT_WAIT_BYTES = 64 * 1024
/** Messages of all devices of which only a part is there. */
export const MAX_PARTIAL_BYTES = 64 * 1024 * 1024
/** What the system's socket doesn't take yet, so that an urgent message has little before it. */
export const SOCKET_BACKLOG_BYTES = 256 * 1024
/** Of the account, and as many of others. */
export const MAX_PEERS = 64
/** Requests of one device that are being worked on. */
export const MAX_RUNNING_REQUESTS = 256
export const REMEMBERED_ANSWERS = 200
export const REMEMBERED_ANSWER_BYTES = 16 * 1024
/** What the relay may say in a second; the rest of it waits in the socket. */
export const INBOUND_FRAMES_PER_SECOND = 2000
export const INBOUND_BYTES_PER_SECOND = 32 * 1024 * 1024

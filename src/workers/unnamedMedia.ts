import { parentPort, workerData } from 'node:worker_threads'
import { findUnnamedMedia, type UnnamedMediaRequest } from '../main/media/unused/unnamedMedia'

parentPort?.postMessage(findUnnamedMedia(workerData as UnnamedMediaRequest))

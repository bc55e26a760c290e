import { expect, it } from 'vitest'
import { classifyPullError } from './classifyPullError'

it.each([
  ['pull model manifest: file does not exist', 'qwen9', 'not-found'],
  ['HTTP 404: file does not exist', 'qwen9', 'not-found'],
  ['Hugging Face answered HTTP 401: repository not found', 'hf.co/a/b', 'unauthorized'],
  ['dial tcp 127.0.0.1:11434: connect: connection refused', 'qwen3', 'refused'],
  ['the repository is not compatible with llama.cpp', 'hf.co/a/b', 'not-gguf'],
  ['something else', 'hf.co/mlx-community/Qwen3-8B-MLX', 'not-gguf'],
  ['unexpected EOF', 'qwen3', 'generic'],
])('%s of %s is %s', (error, reference, expected) => {
  expect(classifyPullError(error, reference)).toBe(expected)
})

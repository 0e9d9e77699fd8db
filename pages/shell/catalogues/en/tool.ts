/*
 * English texts for file upload and voice input. The size and file types in `uploadHint` are fixed
 * words, not placeholders, so edit them by hand.
 */
import type { Translated } from '../translated.ts';
import type { tool as zh } from '../zh/tool.ts';

export const tool: Translated<typeof zh> = {
  uploadFile: 'Upload File',
  uploadHint: 'Max 20MB per file, PDF/JPG/PNG only',
  voiceInput: 'Voice Input',
  clickToStop: 'Click to stop recording',
  transcribing: 'Transcribing...',
  clickStop: 'Click to stop',
  uploading: 'Uploading',
  messageEmpty: 'Message is empty',
};

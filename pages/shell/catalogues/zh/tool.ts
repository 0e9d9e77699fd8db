/**
 * Chinese texts for uploads and voice input; the limits in `uploadHint` are fixed words.
 */
export const tool = {
  uploadFile: '上传文件',
  uploadHint: '每个文件最多20M，仅支持pdf、jpg、png格式',
  voiceInput: '语音输入',
  clickToStop: '点击停止录音',
  transcribing: '转写中…',
  clickStop: '点击停止',
  uploading: '正在上传',
  messageEmpty: '消息为空',
} as const;

/**
 * Chinese feedback form texts; the description tells users that local logs are uploaded.
 */
export const feedback = {
  title: '帮助与反馈',
  submitForm: '提交反馈',
  description: '提交后将打包本地日志文件上传至服务器，帮助改进产品体验。',
  placeholder: '请描述您遇到的问题（可选）',
  success: '日志反馈已提交，感谢您的反馈~',
  error: '提交失败，请稍后重试',
} as const;

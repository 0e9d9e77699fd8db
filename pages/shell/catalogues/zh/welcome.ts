/**
 * Chinese texts for four example tasks, each with a title, a description and a prompt. The prompts
 * ask for the same work as their translations, so change both languages together.
 */
export const welcome = {
  docAnalysis: '分析文档',
  docAnalysisDesc: '提炼长文档的要点和结论',
  docAnalysisPrompt: '请分析我提供的文档，提炼核心观点、关键数据和结论，并指出值得进一步确认的地方。',
  creativeWriting: '创意写作',
  creativeWritingDesc: '把一个想法写成故事、文案或演讲稿',
  creativeWritingPrompt: '我想写一篇短文。请先问清主题、读者和语气，再给出三个不同的开头供我挑选。',
  processCSV: '处理 CSV 表格',
  processCSVDesc: '清理数据、分类汇总并生成图表',
  processCSVPrompt: '请读取我提供的 CSV 文件，清理重复和缺失的数据，按类别汇总，并用图表展示结果。',
  automateChrome: '操作浏览器',
  automateChromeDesc: '让重复的网页操作自动完成',
  automateChromePrompt: '请打开浏览器，搜索今天的科技新闻，把前五条的标题、链接和摘要整理成一张表格。',
} as const;
